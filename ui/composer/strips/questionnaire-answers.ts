import { maxOfferedOptions, type UserInputQuestion } from "#bridge/contracts/user-input.ts";

/** What the user has entered for one question. */
export interface DraftAnswer {
  /** The chosen options, in the order in which they were chosen. */
  options: readonly string[];
  /** The text answer, or what stands in the "Other..." field. */
  text: string;
}

/** None for a question that is answered with a text. */
export const offeredOptions = ({ type, options = [] }: UserInputQuestion) =>
  type === "text" ? [] : options.slice(0, maxOfferedOptions);

export const initialAnswer = (question: UserInputQuestion): DraftAnswer => ({
  options: question.type === "radio" ? offeredOptions(question).slice(0, 1) : [],
  text: "",
});

/** Empty while the question has no answer. */
export const answerText = ({ options, text }: DraftAnswer): string =>
  [...options, text].filter(Boolean).join(", ");
