/*
 * Gives the Simplified Chinese error texts; `{{error}}` takes the cause as it comes, so its
 * language is up to the caller.
 */
import type { errors as english } from "../en/errors.ts";
import type { Translation } from "../text-keys.ts";

export const errors: Translation<typeof english> = {
  unknown: "发生未知错误",
  failedToCreate: "创建失败：{{error}}",
  failedToUpdate: "更新失败：{{error}}",
  failedToDelete: "删除失败：{{error}}",
  failedToLoad: "加载失败：{{error}}",
  networkError: "发生网络错误。请检查你的网络连接。",
  copyError: "复制错误信息",
  errorOccurred: "发生错误",
};
