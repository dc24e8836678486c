import type { ThreadAttachment } from "../../model/model.ts";
import { describeSize } from "../describe-size.ts";
import { type Child, el } from "../dom.ts";
import { showName } from "../show-name.ts";

/** The files that the service has received, for people to compare with their own. */
export function arrivedAttachments(attachments: ThreadAttachment[] = []): Child {
  return attachments.map(({ name, sha256, sizeBytes }) =>
    el(
      "dl",
      { class: "arrived-attachment" },
      el("dt", {}, showName(name)),
      el(
        "dd",
        {},
        describeSize(0, sizeBytes, false),
        sizeBytes >= 1_000 && ` (${sizeBytes.toLocaleString("en")} bytes)`,
      ),
      el("dd", {}, el("code", { title: sha256 }, sha256)),
    ),
  );
}
