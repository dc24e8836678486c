import type { ThreadAttachment } from "../../model/model.ts";
import { describeSize } from "../describe-size.ts";
import { type Child, el } from "../dom.ts";
import { showName } from "../show-name.ts";

/** What the service has got, for people to compare with what they have. */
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
