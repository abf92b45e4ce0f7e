export const machines = {
  queueChangedElsewhere: "Chat queue changed in another window",
  queueRequestRejected: "Chat queue request rejected: {{reason}}",
  queueChangeRejected: "Chat queue mutation was rejected",
  submissionRejected: "Chat submission rejected",
  submissionRejectedBecause: "Chat submission rejected: {{reason}}",
  reportFailed: "Failed to report the chat error",
  cancelFailed: "Failed to cancel the chat",
  promptTooLong: "The prompt is longer than {{limit, number}} characters.",
} as const;
