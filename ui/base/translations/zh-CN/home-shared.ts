/*
 * Gives the Simplified Chinese texts for switching to agent mode and for the theme form, mounted
 * as `shared` by `home.ts` beside it.
 */
import type { shared as english } from "../en/home-shared.ts";
import type { Translation } from "../text-keys.ts";

export const shared: Translation<typeof english> = {
  switchToAgentMode: "切换到智能体模式？",
  continueWillSendThisRequest: "{{explanation}} 继续后将在智能体模式下发送此请求。",
  continueInAgentMode: "在智能体模式下继续",
  themes: {
    themeName: "主题名称",
    descriptionOptional: "描述（可选）",
    aBriefDescriptionOfYour: "简要描述您的主题",
    saveTheme: "保存主题",
  },
};
