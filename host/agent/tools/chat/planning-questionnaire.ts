import { z } from "zod";
import { maxOfferedOptions, userInputQuestionSchema } from "#bridge/contracts/user-input.ts";
import { defineTool, notAvailable, skipped } from "../../tool-set/tool.ts";

/** Models give a text question an empty list of options, which the windows' schema refuses. */
const questionSchema = z
  .object({ ...userInputQuestionSchema.shape, options: z.array(z.string()).optional() })
  .transform(({ options, ...question }) => (options?.length ? { ...question, options } : question))
  .pipe(userInputQuestionSchema);

export const planningQuestionnaireTool = defineTool({
  name: "planning_questionnaire",
  effect: "reads",
  isEssential: true,
  offeredTo: ["main"],
  summary: "Ask the user a set of structured questions while planning.",
  description:
    "Ask the user one to three questions, and wait for the answers. A radio or checkbox question has two or three options.",
  input: z.object({
    questions: z
      .array(questionSchema)
      .min(1)
      // The answers come by id: of two questions with the same one, the user would answer only one.
      .refine((all) => new Set(all.map(({ id }) => id)).size === all.length, {
        message: "each question needs an id of its own",
      }),
  }),
  failure: () => "Error asking questionnaire",
  async run({ questions }, { requestQuestionnaire, abortSignal, toolCallId }) {
    if (!requestQuestionnaire) return notAvailable;
    const answers = (await requestQuestionnaire(questions, { abortSignal, toolCallId })) ?? {};
    if (Object.keys(answers).length === 0) throw skipped("No response received from the user.");
    // Or the model would take an option that the user has not seen for one that he declined.
    const optionsNotShown = questions.flatMap(({ options = [] }) =>
      options.slice(maxOfferedOptions),
    );
    return optionsNotShown.length === 0 ? answers : { ...answers, optionsNotShown };
  },
});
