import { z } from "zod";
import { userInputQuestionSchema } from "#bridge/contracts/user-input.ts";
import { defineTool, notAvailable } from "../../tool-set/tool.ts";

/** Models give a text question an empty list of options, which the windows' schema refuses. */
const questionSchema = z
  .object({ ...userInputQuestionSchema.shape, options: z.array(z.string()).optional() })
  .transform(({ options, ...question }) => (options?.length ? { ...question, options } : question))
  .pipe(userInputQuestionSchema);

export const planningQuestionnaireTool = defineTool({
  name: "planning_questionnaire",
  description:
    "Ask the user 1-3 focused structured questions while planning (design preferences, target audience, etc.). Each question is text, radio, or checkbox. Waits for the user's answers and returns them.",
  input: z.object({ questions: z.array(questionSchema).min(1) }),
  failure: () => "Error asking questionnaire",
  async run({ questions }, { requestQuestionnaire, abortSignal }) {
    if (!requestQuestionnaire) return notAvailable;
    const answers = (await requestQuestionnaire(questions, abortSignal)) ?? {};
    return Object.keys(answers).length > 0 ? answers : "No response received from the user.";
  },
});
