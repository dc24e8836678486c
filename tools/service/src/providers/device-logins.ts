import { randomBytes, randomInt } from "node:crypto";
import type { Account } from "../model/model.ts";
import type { Visit } from "./create-providers.ts";
import { listAccounts, sendSignInPage } from "./sign-in-page.ts";

interface DeviceLogin {
  deviceId: string;
  userCode: string;
  /** The account that the person has chosen. Undefined until they decide, null if they refuse. */
  account?: Account | null;
}

const PROVIDER = "ChatGPT";
/** Without letters and digits that look alike. */
const CODE_LETTERS = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";

/** Sign-ins of programs without a browser: a person enters the program's code on a page. */
export function createDeviceLogins(accounts: () => Account[]) {
  const logins: DeviceLogin[] = [];
  return {
    start(): DeviceLogin {
      const login = { deviceId: `device_${randomBytes(8).toString("hex")}`, userCode: createUserCode() };
      logins.push(login);
      return login;
    },
    /** Returns the account that the person has chosen. Undefined until they decide, null if they refuse. */
    readAccount: (deviceId: unknown) => logins.find((login) => login.deviceId === deviceId)?.account,
    showPage,
  };

  function showPage({ base, response, url }: Visit): void {
    const [heading, content] = describePage(`${base}${url.pathname}`, url.searchParams);
    sendSignInPage(response, { heading, provider: PROVIDER, content });
  }

  function describePage(path: string, query: URLSearchParams): [heading: string, content: string] {
    const code = query.get("code")?.trim().toUpperCase();
    const login = logins.find(({ account, userCode }) => userCode === code && account === undefined);
    if (!login) {
      const remark = code ? "This code is wrong or used up." : "Enter the code that Orvane shows you.";
      const field = '<input name="code" aria-label="Code" autocomplete="off" autofocus required>';
      return ["Sign in to Codex", `<p>${remark}</p><form>${field} <button>Continue</button></form>`];
    }
    const chosen = query.get("choose");
    if (chosen === null) {
      const linkTo = (account: Account | null) =>
        `${path}?${new URLSearchParams({ code: login.userCode, choose: account?.id ?? "" })}`;
      return ["Choose an account", `<p>to use with <b>Codex</b></p>${listAccounts(accounts(), linkTo)}`];
    }
    login.account = accounts().find(({ id }) => id === chosen) ?? null;
    return login.account
      ? ["Signed in to Codex", "<p>You can close this page and return to Orvane.</p>"]
      : ["Sign-in cancelled", "<p>You can close this page.</p>"];
  }
}

function createUserCode(): string {
  const letters = Array.from({ length: 9 }, () => CODE_LETTERS[randomInt(CODE_LETTERS.length)]).join("");
  return `${letters.slice(0, 4)}-${letters.slice(4)}`;
}
