/**
 * Holds the English messages for rejected queue changes, chat submissions and attachments. A
 * rejection has one text with `{{reason}}` and one without, for when none is known. In
 * `promptTooLong`, `{{limit, number}}` asks for number formatting, such as 12,000 for 12000, while
 * the other limits go in as given.
 */
export const machines = {
  queueChangedElsewhere: "Chat queue changed in another window",
  queueRequestRejected: "Chat queue request rejected: {{reason}}",
  queueChangeRejected: "Chat queue mutation was rejected",
  submissionRejected: "Chat submission rejected",
  submissionRejectedBecause: "Chat submission rejected: {{reason}}",
  reportFailed: "Failed to report the chat error",
  cancelFailed: "Failed to cancel the chat",
  attachments: {
    tooMany: "You can attach up to {{limit}} files at a time.",
    tooLarge: "{{name}} is {{size}}. Each attachment must be {{limit}} or smaller.",
    togetherTooLarge: "Attachments total {{size}}. The combined limit is {{limit}}.",
  },
  promptTooLong: "The prompt is longer than {{limit, number}} characters.",
} as const;
