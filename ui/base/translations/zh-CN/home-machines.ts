/*
 * Gives the Simplified Chinese texts for rejected queue changes and submissions, failed
 * cancelling, and the limits on attachments and prompts.
 */
import type { machines as english } from "../en/home-machines.ts";
import type { Translation } from "../text-keys.ts";

/**
 * `{{limit, number}}` has i18next write the number in the style of the language, 12000 as
 * "12,000". The sizes and limits of `tooLarge` and `togetherTooLarge` have neither a format nor a
 * unit, so their values must arrive complete, such as "12 MB".
 */
export const machines: Translation<typeof english> = {
  queueChangedElsewhere: "聊天队列已在另一个窗口中更改",
  queueRequestRejected: "聊天队列请求被拒绝：{{reason}}",
  queueChangeRejected: "聊天队列更改被拒绝",
  submissionRejected: "聊天提交被拒绝",
  submissionRejectedBecause: "聊天提交被拒绝：{{reason}}",
  reportFailed: "无法报告聊天错误",
  cancelFailed: "无法取消聊天",
  attachments: {
    tooMany: "一次最多可以附加 {{limit}} 个文件。",
    tooLarge: "{{name}} 的大小为 {{size}}。每个附件不能超过 {{limit}}。",
    togetherTooLarge: "附件共 {{size}}。合计不能超过 {{limit}}。",
  },
  promptTooLong: "提示词超过 {{limit, number}} 个字符。",
};
