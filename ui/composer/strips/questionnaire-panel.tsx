/*
 * Shows the pending questionnaire of a chat, keeps what the user enters, and sends the answers or
 * a dismissal back to the request store. The entries live in an atom by chat and not in component
 * state, so they outlast an unmount of the panel. Questionnaire reads and writes them,
 * AnswerFields edits the draft of the question on show, and useLeftAnswers clears them once their
 * request is no longer the pending one. The requestId ties entries to their request, and isSent
 * tells whether the answers are already on their way.
 */
import { useAtom, useAtomValue, useStore } from "jotai";
import { ArrowLeft, ArrowRight, MessageCircleQuestion, Send, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { UserInputQuestion } from "#bridge/contracts/user-input.ts";
import { Button } from "#ui/kit/button.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { RadioGroup } from "#ui/kit/radio-group.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import {
  type PendingQuestionnaire,
  usePendingQuestionnaires,
  useUserInputRequestStore,
} from "#ui/shared/user-input/use-user-input.ts";
import {
  answerText,
  type DraftAnswer,
  initialAnswer,
  offeredOptions,
} from "./questionnaire-answers.ts";
import { askingStrip } from "#ui/shared/user-input/asking-strip.ts";
import { restoreDraft } from "#ui/shared/drafts.ts";
import { useStoreSelector } from "#ui/base/hooks/store-hooks.ts";
import { isUserBusy } from "#ui/base/main-content.ts";
import { begunByChatAtom } from "#ui/base/state/begun.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { StripToggle } from "./strip.tsx";

/** Puts the agent's questions to the user one at a time, and sends all answers at once. */
export function QuestionnairePanel({ chatId }: { chatId: number }) {
  const questionnaire = usePendingQuestionnaires().get(chatId);
  // Must run even when no questionnaire is pending, because that is when entries are left behind.
  useLeftAnswers(chatId, questionnaire?.requestId);
  // The key gives each request a fresh component, so a collapsed panel opens again for the next
  // one.
  return questionnaire && <Questionnaire key={questionnaire.requestId} {...questionnaire} />;
}

/** What Tab leads to: one of a group of radio buttons. A text field takes the focus by itself. */
const answerControls = "[role=radio][tabindex='0'], [role=checkbox]";

interface Entries {
  requestId: string;
  /** The question that is shown. */
  index: number;
  /**
   * By question id, and only for questions the user has touched; draftOf fills in the others.
   */
  drafts: Readonly<Record<string, DraftAnswer>>;
  /** By the same ids. */
  questions?: Readonly<Record<string, string>>;
  /**
   * Set before the request goes out and taken back if it fails. While it is set, useLeftAnswers
   * discards the entries and does not copy them into the composer.
   */
  isSent?: boolean;
}

/** The user may look something up in another chat before he answers. */
const entriesAtom = begunByChatAtom<Entries>("questionnaires");

/** Nobody may ask any more, as after a quit. Then what the user has answered goes into the composer. */
function useLeftAnswers(chatId: number, askedId: string | undefined): void {
  const store = useStore();
  const isLoaded = useStoreSelector(useUserInputRequestStore(), (all) => all.isLoaded);
  const entries = useAtomValue(entriesAtom).get(chatId);
  // Until the store has loaded, askedId is undefined although the request may still be pending, so
  // without isLoaded a good entry would be thrown away. Afterwards entries for request "a" count
  // as left when "b" or nothing is asked.
  const left = isLoaded && entries?.requestId !== askedId ? entries : undefined;
  useEffect(() => {
    if (!left) return;
    // With the entry gone, `left` is undefined on the next render and the effect has nothing more
    // to do.
    store.set(entriesAtom, (all) => withoutEntry(all, chatId));
    const { drafts, questions = {}, isSent } = left;
    const answers = Object.entries(drafts).filter(([, draft]) => answerText(draft) !== "");
    // Gives the question on one line and its answer below. If the question's text is not known,
    // trim removes the line break that would otherwise come first.
    const text = answers.map(([id, draft]) =>
      `${questions[id] ?? ""}\n${answerText(draft)}`.trim(),
    );
    if (!isSent && text.length > 0)
      restoreDraft(store, chatId, { text: text.join("\n\n"), attachments: [] });
  }, [store, chatId, left]);
}

function Questionnaire({ chatId, requestId, questions, isResponding }: PendingQuestionnaire) {
  const { t } = useTranslator("chat");
  const requests = useUserInputRequestStore();
  const [allEntries, setAllEntries] = useAtom(entriesAtom);
  const [isExpanded, setExpanded] = useState(true);
  const fields = useRef<HTMLFieldSetElement>(null);
  const last = allEntries.get(chatId);
  // Entries of an earlier request are ignored, so a new questionnaire starts at its first question
  // with no drafts.
  const entries = last?.requestId === requestId ? last : { requestId, index: 0, drafts: {} };
  const { index, drafts } = entries;
  const question = questions[index];
  // Covers an empty list of questions. It has to stay below the hooks, which must run in the same
  // order on each render.
  if (!question) return null;

  const enter = (changes: Partial<Entries>) =>
    setAllEntries((all) => {
      // The wording is stored along with the drafts because useLeftAnswers needs it when the
      // request, and the questions with it, has gone.
      const asked = Object.fromEntries(questions.map((one) => [one.id, one.question]));
      return withEntry(all, chatId, { ...entries, ...changes, questions: asked });
    });
  const showQuestion = (next: number) => {
    // The next question has to be in the DOM before the line below looks for its controls; without
    // flushSync it would find those of the old question.
    flushSync(() => enter({ index: next }));
    fields.current?.querySelector<HTMLElement>(answerControls)?.focus();
  };

  // An untouched radio question starts with its first option chosen, so with the options "A" and
  // "B" the user can go on at once and "A" is sent. Checkbox and text questions start empty.
  const draftOf = (one: UserInputQuestion) => drafts[one.id] ?? initialAnswer(one);
  // A question is required unless it says false; leaving the field out counts as required.
  const isRequired = question.required !== false;
  const isLast = index === questions.length - 1;
  const canAdvance = !isRequired || answerText(draftOf(question)) !== "";

  // Null stands for a dismissal. That also sets isSent, so the drafts of a dismissed questionnaire
  // do not turn up in the composer.
  const respond = async (answers: Record<string, string> | null) => {
    enter({ isSent: true });
    if (!(await requests.respond(requestId, { kind: "questionnaire", answers })))
      enter({ isSent: false });
  };
  const advance = () => {
    // The button is disabled in this case, but Enter in a text field calls this function directly.
    if (!canAdvance) return;
    // The way forward leads through this check one question at a time, even after going back, so
    // required questions have an answer when the last one is submitted. Optional ones left empty
    // are sent as "(no answer)".
    if (!isLast) showQuestion(index + 1);
    else
      void respond(
        Object.fromEntries(
          questions.map((one) => [one.id, answerText(draftOf(one)) || "(no answer)"]),
        ),
      );
  };

  // AnswerFields is keyed by question id so that its text field is mounted anew for each question.
  // Between two text questions React would otherwise keep the same element, and the ref that moves
  // the focus would not run again.
  return (
    <section
      aria-label={t("composer.strips.questions")}
      aria-busy={isResponding}
      className={askingStrip}
    >
      <header className="flex items-center pr-2">
        <StripToggle
          open={isExpanded}
          onToggle={setExpanded}
          aria-label={
            isExpanded
              ? t("composer.strips.collapseQuestionnaire")
              : t("composer.strips.expandQuestionnaire", { question: question.question })
          }
          className="h-bar pr-1 text-ui hover:bg-transparent"
          trailing={
            <span className="flex items-center gap-2 text-small text-2">
              {isResponding && (
                <>
                  <Spinner /> <span>{t("composer.strips.submitting")}</span>
                </>
              )}
              {t("composer.strips.of", { value: index + 1, count: questions.length })}
            </span>
          }
        >
          <MessageCircleQuestion className="text-accent icon-16" />
          <span className="truncate font-semibold">
            {isExpanded ? t("composer.strips.questions") : question.question}
          </span>
          {!isExpanded && (
            <span className="text-small text-2">
              ({index + 1}/{questions.length})
            </span>
          )}
        </StripToggle>
        <IconButton
          size="sm"
          label={t("composer.strips.dismissQuestionnaire")}
          disabled={isResponding}
          onClick={() => void respond(null)}
        >
          <X />
        </IconButton>
      </header>
      {isExpanded && (
        <fieldset
          ref={fields}
          disabled={isResponding}
          inert={isResponding}
          className={cn("flex min-w-0 flex-col gap-2 px-3 pb-3", isResponding && "opacity-60")}
        >
          <legend className="mb-2 font-medium wrap-anywhere">
            <bdi>{question.question}</bdi>
            {isRequired && <span className="text-danger"> *</span>}
          </legend>
          <AnswerFields
            key={question.id}
            question={question}
            draft={draftOf(question)}
            onChange={(draft) => enter({ drafts: { ...drafts, [question.id]: draft } })}
            onEnter={advance}
          />
          <footer className="mt-1 flex justify-between">
            <Button size="sm" disabled={index === 0} onClick={() => showQuestion(index - 1)}>
              <ArrowLeft /> {t("common:back")}
            </Button>
            <Button size="sm" variant="ask" disabled={!canAdvance} onClick={advance}>
              {isLast ? t("composer.strips.submit") : t("composer.strips.next")}{" "}
              {isLast ? <Send /> : <ArrowRight />}
            </Button>
          </footer>
        </fieldset>
      )}
    </section>
  );
}

interface AnswerFieldsProps {
  question: UserInputQuestion;
  draft: DraftAnswer;
  /**
   * Takes the whole draft, not a change to it, so callers must pass on the part they want to keep.
   */
  onChange: (draft: DraftAnswer) => void;
  onEnter: () => void;
}

/** A question may arrive in the middle of a word that is meant for something else. */
function focusUnlessBusy(field: HTMLElement | null): void {
  // React also calls a ref with null when the field goes away.
  if (!isUserBusy()) field?.focus();
}

/** The radio value of the "Other..." row; the options go by their position. */
const other = -1;

function AnswerFields({ question, draft, onChange, onEnter }: AnswerFieldsProps) {
  const { t } = useTranslator("chat");
  // Empty for a text question and also for a choice question that came without options; both get
  // the plain text field.
  const options = offeredOptions(question);
  const isRadio = question.type === "radio";
  const field = {
    value: draft.text,
    // With radio buttons the text replaces the chosen option. With checkboxes it is added: "A"
    // ticked and "x" typed are sent as "A, x".
    onValueChange: (text: string) => onChange({ options: isRadio ? [] : draft.options, text }),
    onKeyDown: (event: KeyboardEvent) => {
      // Shift+Enter is left to the field.
      if (event.key !== "Enter" || event.shiftKey) return;
      event.preventDefault();
      onEnter();
    },
  };

  if (options.length === 0)
    return (
      <TextField
        ref={focusUnlessBusy}
        aria-label={question.question}
        placeholder={question.placeholder ?? t("composer.strips.typeAnswer")}
        {...field}
      />
    );

  // When no option is chosen, findIndex gives -1, which is the value of `other`, so that row is
  // marked without any state of its own. Choosing position 1 of "A", "B", "C" stores "B" and
  // clears the text; choosing the last row clears the option and keeps the text.
  if (isRadio)
    return (
      <div className="relative pb-1">
        <RadioGroup
          aria-label={question.question}
          value={options.findIndex((option) => draft.options.includes(option))}
          onValueChange={(position) =>
            onChange(
              position === other
                ? { ...draft, options: [] }
                : { options: options.slice(position, position + 1), text: "" },
            )
          }
          options={[
            ...options.map((label, value) => ({ value, label })),
            { value: other, label: <span className="sr-only">{t("composer.strips.other")}</span> },
          ]}
          className="[&>:last-child]:mt-1"
        />
        <TextField
          placeholder={t("composer.strips.other2")}
          className="absolute right-0 bottom-0 left-6 w-auto"
          // The focus chooses this field, so Tab must not pass through it on the way from an option to "Next".
          tabIndex={draft.options.length > 0 ? -1 : undefined}
          onFocus={() => onChange({ ...draft, options: [] })}
          {...field}
        />
      </div>
    );

  const tick = (option: string, isTicked: boolean) => {
    // Taking the option out first prevents a duplicate and puts a newly ticked one last: from "A,
    // B", unticking and ticking "A" again gives "B, A".
    const others = draft.options.filter((one) => one !== option);
    onChange({ ...draft, options: isTicked ? [...others, option] : others });
  };
  return (
    <>
      {options.map((option) => (
        <Checkbox
          key={option}
          label={option}
          checked={draft.options.includes(option)}
          onCheckedChange={(isTicked) => tick(option, isTicked)}
        />
      ))}
      <TextField placeholder={t("composer.strips.other2")} {...field} />
    </>
  );
}
