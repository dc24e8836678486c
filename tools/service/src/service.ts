import { createWebApplication, type WebFault } from "./web/web-application.ts";

export interface ServiceOptions {
  /** Port of the web application; a free one by default. */
  port?: number;
}

export interface Service {
  addresses: {
    /** Origin of the web application; its workbench is at "/desktop". */
    web: string;
  };
  control: {
    web: { fail(fault: WebFault): Promise<void>; recover(): Promise<void> };
  };
  close(): Promise<void>;
}

/** Brings up every outside peer of the desktop client on loopback. */
export async function startService(options: ServiceOptions = {}): Promise<Service> {
  const web = await createWebApplication({ port: options.port });
  return {
    addresses: { web: web.origin },
    control: { web },
    close: web.close,
  };
}
