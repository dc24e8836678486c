import { client } from "./client.ts";
import { describeFailure } from "./format.ts";

/** Stores sign-ins: in a browser in localStorage, in the desktop client in a store that its main process reads, too. */
export const tokenStore = {
  async get(key: string): Promise<string | null> {
    try {
      return client.desktopAuth ? await client.desktopAuth.getTokenStorageItem(key) : localStorage.getItem(key);
    } catch (error) {
      throw new Error(`Your sign-in can't be read on this computer. ${describeFailure(error)}`, { cause: error });
    }
  },
  async set(key: string, value: string): Promise<void> {
    if (client.desktopAuth) await client.desktopAuth.setTokenStorageItem(key, value);
    else localStorage.setItem(key, value);
  },
  async remove(key: string): Promise<void> {
    if (client.desktopAuth) await client.desktopAuth.removeTokenStorageItem(key);
    else localStorage.removeItem(key);
  },
};
