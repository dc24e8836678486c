import { type Child, el } from "../dom.ts";

/** Says where the project's programs will run, before the person approves them. */
export function machineNotice(): Child {
  const { machineUser } = JSON.parse(document.getElementById("configuration")!.textContent!);
  return el(
    "p",
    { class: "warning" },
    "This practice machine is this computer: the project's programs run here as ",
    el("strong", {}, machineUser),
    ". Approve only what you trust.",
  );
}
