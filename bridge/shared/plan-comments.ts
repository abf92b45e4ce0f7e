import { z } from "zod";
import { withoutAppMentions } from "./outside-text.ts";

/** The field in which the comments on a chat's plan stand until they are sent. */
export const planCommentsField = "plan-comments";

export const planCommentSchema = z.object({
  id: z.string(),
  selectedText: z.string(),
  /** The passage in bold within its surroundings, where the plan has the same text several times. */
  inContext: z.string().optional(),
  comment: z.string(),
});
export type PlanComment = z.infer<typeof planCommentSchema>;

/** Each line: after an empty one, the rest of the passage would read as the comment. */
const quote = (text: string): string => text.replaceAll(/^/gm, "> ");

export const quotePlanComments = (comments: readonly PlanComment[]): string =>
  comments
    .map(
      ({ selectedText, inContext = selectedText, comment }, index) =>
        `**Comment ${index + 1}:**\n${quote(withoutAppMentions(inContext))}\n\n${comment}`,
    )
    .join("\n\n---\n\n");

/** Makes the comments that wait a part of the plan, which would else be carried out without them. */
export const putCommentsIntoPlan = (plan: string, comments: readonly PlanComment[]): string =>
  comments.length === 0
    ? plan
    : [
        plan,
        "## Comments",
        "Where they differ from the plan above, they hold.",
        quotePlanComments(comments),
      ].join("\n\n");
