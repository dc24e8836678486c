import type { Client } from "./start-client.ts";
import type { PageVisit } from "./visit-page.ts";

/** Signs Mira in at the workbench, as if she had done it earlier. */
export async function signIn({ controls, service }: Client, workbench: PageVisit): Promise<void> {
  const { token } = service.control.sessions.start("user_mira");
  await workbench.read(`import("/accounts.ts").then(({ tokenKeys }) =>
    desktopAuth.setTokenStorageItem(tokenKeys("${service.addresses.backend}").access, "${token}"))`);
  await controls.chooseMenuItem("View", "Reload");
  await workbench.see(`document.querySelector("nav")?.innerText.includes("Sign out")`);
}
