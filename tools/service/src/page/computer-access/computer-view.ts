/*
 * Draws the page for agents' access to this computer from two sources: `page` holds what the
 * service knows about the account, and `access` holds what the desktop client reports about this
 * computer. The client's section needs both, while the settings, the practice phone and the
 * requests need only the service's part. Buttons reach the client through `actions.client` and the
 * service through `actions.service` or `actions.setSetting`. `createComputerAccess` supplies
 * `access` and reads it again whenever the client reports a change.
 */
import { type ComputerAccessSettingsState, client } from "../client.ts";
import { type Child, el } from "../dom.ts";
import { clock } from "../format.ts";
import { signInPrompt } from "../sign-in-prompt.ts";
import type { ComputerAccessOverview, PageState } from "../state.ts";
import type { ComputerActions } from "./computer-actions.ts";
import { requestForm } from "./request-form.ts";
import { requestList } from "./request-list.ts";
import { settingList } from "./setting-list.ts";

type AllowedSource = ComputerAccessSettingsState["alwaysAllow"][number];

/**
 * The `Record` type demands a text for each status, so a new status fails to compile until it has
 * one. The text for "moved" is shown only if the client doesn't name the other computer in
 * `movedTo`.
 */
const STATUS_TEXTS: Record<ComputerAccessSettingsState["status"], string> = {
  account_mismatch: "On for another account",
  connecting: "Connecting…",
  moved: "Agents now use another computer",
  not_available: "Not available to this account",
  off: "Off: agents can't ask for anything here",
  on: "On: agents can ask to run commands and copy files here",
  paused: "Paused",
};

export function computerView(
  page: PageState,
  access: ComputerAccessSettingsState | null,
  actions: ComputerActions,
): Child {
  // Undefined both before the overview is there and when nobody is signed in. The sign-in prompt
  // below therefore compares `viewer` with null, so that it doesn't appear while the overview is
  // still missing.
  const service = page.overview?.viewer?.computerAccess;
  return el(
    "main",
    { class: "sheet" },
    el("header", { class: "title-bar" }, el("h1", { tabindex: -1 }, "This computer")),
    el(
      "div",
      { class: "sheet-content computer-access" },
      page.overview?.viewer === null && signInPrompt("Sign in to let your agents act on this computer."),
      service && !access && el("p", { class: "quiet" }, "The desktop client lets agents act here."),
      service && access && clientSection(access, actions),
      service && [
        settingList(service, actions),
        phoneSection(service, actions),
        requestForm(page, actions),
        requestList(service, actions),
      ],
    ),
  );
}

function clientSection(
  { alwaysAllow, listsReset, movedTo, phone, status }: ComputerAccessSettingsState,
  actions: ComputerActions,
): Child {
  // Can't be undefined here: this section is drawn only with an `access` state, and
  // `createComputerAccess` gets that state from this same object.
  const inClient = client.desktopComputerAccess!;
  // Takes a function rather than a promise, so that the request starts at the click and
  // `actions.client` can report its failure.
  const button = (label: string, request: () => Promise<unknown>) =>
    el("button", { onclick: () => actions.client(request), "data-key": label }, label);
  // Every status other than "off" and "moved" counts as on, including "connecting" and
  // "account_mismatch": these offer Pause and Turn off. Only "paused" offers Resume in place of
  // Pause.
  const isOn = status !== "off" && status !== "moved";
  return el(
    "section",
    { "aria-label": "Computer access" },
    el("h2", {}, "Computer access"),
    el("p", { role: "status" }, movedTo ? `Agents now use ${movedTo}` : STATUS_TEXTS[status]),
    el(
      "p",
      { class: "buttons" },
      !isOn && button("Turn on…", () => inClient.requestEnable()),
      isOn &&
        (status === "paused"
          ? button("Resume…", () => inClient.setPaused(false))
          : button("Pause", () => inClient.setPaused(true))),
      isOn && button("Turn off", () => inClient.turnOff()),
    ),
    listsReset && el("p", { class: "quiet" }, "What was always allowed could not be read, so agents ask again."),
    alwaysAllow.map((source) =>
      el(
        "p",
        { class: "allowed", role: "group", "aria-label": source.name, "data-key": `${source.scope}:${source.id}` },
        el("span", {}, describeSource(source)),
        el("button", { onclick: () => actions.client(() => inClient.removeAlwaysAllow(source)) }, "Take back"),
      ),
    ),
    phone &&
      el(
        "p",
        { class: "allowed" },
        el("span", {}, `${phone.name} may approve requests`),
        el("button", { onclick: () => actions.client(() => inClient.turnOffPhoneApproval()) }, "Turn off"),
      ),
  );
}

function describeSource({ endsAt, name, scope, templateBox }: AllowedSource): string {
  // A null `endsAt` means that the permission has no end, so the text names none.
  const end = endsAt === null ? "" : ` until ${clock(endsAt)}`;
  // A project's scope takes precedence over `templateBox`. For example, the name "Shop" with the
  // scope "project" and no end gives "Always allowed: Shop (project)".
  return `Always allowed${end}: ${name}${scope === "project" ? " (project)" : templateBox ? " (Template box)" : ""}`;
}

/** The phone app isn't part of the client; this stands for it. */
function phoneSection({ pairingCode, phone }: ComputerAccessOverview, actions: ComputerActions): Child {
  // Has three states: paired when `phone` is set, waiting when there is only a `pairingCode`, and
  // otherwise unpaired. The code disappears once a phone is there. "Sign out" and "Cancel" are the
  // same `unpairPhone` call, which is why they share a key.
  return el(
    "section",
    { "aria-label": "Practice phone" },
    el("h2", {}, "Practice phone"),
    phone
      ? el("p", {}, "Paired. It can approve the requests below, also while the screen is locked.")
      : el(
          "p",
          {},
          pairingCode ? "Waiting for this computer. The phone shows" : "Approves requests while you are away.",
        ),
    !phone && pairingCode && el("code", { class: "pairing-code" }, pairingCode),
    phone || pairingCode
      ? el(
          "button",
          { onclick: () => actions.service("unpairPhone"), "data-key": "unpair" },
          phone ? "Sign out" : "Cancel",
        )
      : el("button", { onclick: () => actions.service("pairPhone"), "data-key": "pair" }, "Pair with this computer"),
  );
}
