/*
 * Shows the account list at `/` and takes the person's pick at `/choose`. The `request` id in the
 * query ties the two together: each link on the list repeats it. The state of a sign-in is kept in
 * `signIns`, which also says where the browser goes next.
 */
import type { SignIns } from "../control-plane/sign-ins.ts";
import type { Store } from "../model/store.ts";
import { notFound, type Visit } from "./create-providers.ts";
import { listAccounts, sendSignInPage } from "./sign-in-page.ts";

export const IDENTITY_PROVIDER_HOST = "accounts.identity.example";

const PROVIDER = "Example Accounts";

/**
 * The outside page on which people sign in to Orvane: they pick an account or cancel, and the browser returns to the
 * program or page that started the sign-in.
 */
export function createIdentityProvider({ store, signIns }: { store: Store; signIns: SignIns }) {
  return function answer({ base, response, url }: Visit): void {
    const id = url.searchParams.get("request") ?? "";
    if (url.pathname === "/choose") {
      const account = store.model.accounts.find((each) => each.id === url.searchParams.get("account"));
      // An unknown account id has the same effect as cancelling: both pass null.
      const target = signIns.choose(id, account?.id ?? null);
      if (target) {
        response.writeHead(302, { location: target }).end();
      } else {
        const content = "<p>Start it again where you came from.</p>";
        sendSignInPage(response, { status: 410, heading: "This sign-in has ended", provider: PROVIDER, content });
      }
      return;
    }
    if (url.pathname !== "/") {
      notFound(response);
      return;
    }
    const confirming = signIns.describe(id)?.provider === "google-managed-environment-confirmation";
    // The cancel link has a null account. Spreading null adds nothing, so that link carries just
    // `request`, and `/choose` then finds no account.
    const accounts = listAccounts(
      store.model.accounts,
      (account) => `${base}/choose?${new URLSearchParams({ request: id, ...(account && { account: account.id }) })}`,
    );
    const heading = confirming ? "Confirm it is you" : "Choose an account";
    sendSignInPage(response, {
      heading,
      provider: PROVIDER,
      content: `<p>to continue to <b>Orvane</b></p>${accounts}`,
    });
  };
}
