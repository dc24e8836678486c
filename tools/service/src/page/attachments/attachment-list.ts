/*
 * Draws the rows for attached files and hands clicks back to the code that uploads them. It keeps
 * no state: "Try again" and "Take back" change the page's state, and the next render builds the
 * rows from it.
 */
import { describeSize } from "../describe-size.ts";
import { type Child, el } from "../dom.ts";
import { showName } from "../show-name.ts";
import type { Attachment, Attachments } from "./create-attachments.ts";

/** What goes along with the request that the person is writing. */
export function attachmentList(attachments: Attachment[], actions: Attachments): Child {
  return el(
    "ul",
    { class: "attachments" },
    attachments.map((attachment) => {
      // Updates replace the attachment object, but `pickedHandleId` stays the same, so it serves
      // as the row's key. A lost file gets no "Try again", because the client can't supply it any
      // more.
      const { name, pickedHandleId, sizeBytes, step, thumbnail } = attachment;
      return el(
        "li",
        { "data-key": pickedHandleId },
        thumbnail && el("img", { src: thumbnail, alt: "" }),
        showName(name),
        el("small", {}, describeSize(0, sizeBytes, false)),
        describeStep(attachment),
        step.kind === "failed" &&
          !step.isLost &&
          el("button", { type: "button", onclick: () => actions.tryAgain(attachment) }, "Try again"),
        el(
          "button",
          {
            type: "button",
            class: "plain",
            "aria-label": `Take back ${name}`,
            onclick: () => actions.takeBack(attachment),
          },
          "Take back",
        ),
      );
    }),
  );
}

function describeStep({ name, step }: Attachment): Child {
  switch (step.kind) {
    case "waiting":
      return el("small", {}, "Waiting");
    case "sending":
      // The percentage is rounded down: 1,999 of 2,000 bytes show as 99 %.
      return [
        el("progress", { max: 100, value: step.percent, "aria-label": `Sending ${name}` }),
        el("small", { class: "percent" }, `${step.percent} %`),
      ];
    // A row can stand at 100 % for a while, since `arrived` follows only once the service has
    // completed the upload.
    case "arrived":
      return el("small", { class: "arrived" }, "Ready");
    case "failed":
      return el("small", { class: "failed", role: "alert" }, step.reason);
  }
}
