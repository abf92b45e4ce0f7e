/*
 * Offers three starter prompts as buttons and hands the chosen one, translated, to the parent. The
 * ideas are a fixed list of icon, short label and full prompt. A draw happens once on mount and
 * again when the user asks for more; the result lives in component state, so other renders leave
 * the buttons as they are. The component neither fills the composer nor submits: what a choice
 * leads to is up to the callback.
 */
import {
  BookOpen,
  CalendarCheck,
  Camera,
  ChefHat,
  Dumbbell,
  Flame,
  GraduationCap,
  Kanban,
  MapIcon,
  PartyPopper,
  Receipt,
  Rocket,
  Shuffle,
  Sprout,
  Store,
  Users,
  Wallet,
} from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { useTranslator, phrase } from "#ui/base/translations/translator.ts";

/**
 * The texts are phrases and not finished strings, since this list is built once when the module
 * loads, and they are translated during render or on click. A label's key also serves as the React
 * key of its button, so two ideas must not share a label.
 */
const homePromptIdeas = [
  {
    Icon: ChefHat,
    label: phrase("chat:composer.home.pantryRecipePlanner"),
    prompt: phrase("chat:composer.home.ideas.pantryRecipePlanner"),
  },
  {
    Icon: MapIcon,
    label: phrase("chat:composer.home.travelMemoryMap"),
    prompt: phrase("chat:composer.home.ideas.travelMemoryMap"),
  },
  {
    Icon: Users,
    label: phrase("chat:composer.home.tinyTeamCrm"),
    prompt: phrase("chat:composer.home.ideas.tinyTeamCrm"),
  },
  {
    Icon: Rocket,
    label: phrase("chat:composer.home.personalLaunchPage"),
    prompt: phrase("chat:composer.home.ideas.personalLaunchPage"),
  },
  {
    Icon: Flame,
    label: phrase("chat:composer.home.habitStreakTracker"),
    prompt: phrase("chat:composer.home.ideas.habitStreakTracker"),
  },
  {
    Icon: Wallet,
    label: phrase("chat:composer.home.sharedExpenseSplitter"),
    prompt: phrase("chat:composer.home.ideas.sharedExpenseSplitter"),
  },
  {
    Icon: BookOpen,
    label: phrase("chat:composer.home.readingJournal"),
    prompt: phrase("chat:composer.home.ideas.readingJournal"),
  },
  {
    Icon: Dumbbell,
    label: phrase("chat:composer.home.workoutLog"),
    prompt: phrase("chat:composer.home.ideas.workoutLog"),
  },
  {
    Icon: CalendarCheck,
    label: phrase("chat:composer.home.studioBookingPage"),
    prompt: phrase("chat:composer.home.ideas.studioBookingPage"),
  },
  {
    Icon: GraduationCap,
    label: phrase("chat:composer.home.flashcardTrainer"),
    prompt: phrase("chat:composer.home.ideas.flashcardTrainer"),
  },
  {
    Icon: Sprout,
    label: phrase("chat:composer.home.plantCareCalendar"),
    prompt: phrase("chat:composer.home.ideas.plantCareCalendar"),
  },
  {
    Icon: Receipt,
    label: phrase("chat:composer.home.freelanceInvoiceMaker"),
    prompt: phrase("chat:composer.home.ideas.freelanceInvoiceMaker"),
  },
  {
    Icon: Kanban,
    label: phrase("chat:composer.home.projectKanbanBoard"),
    prompt: phrase("chat:composer.home.ideas.projectKanbanBoard"),
  },
  {
    Icon: Store,
    label: phrase("chat:composer.home.handmadeGoodsShop"),
    prompt: phrase("chat:composer.home.ideas.handmadeGoodsShop"),
  },
  {
    Icon: PartyPopper,
    label: phrase("chat:composer.home.eventRsvpSite"),
    prompt: phrase("chat:composer.home.ideas.eventRsvpSite"),
  },
  {
    Icon: Camera,
    label: phrase("chat:composer.home.photoPortfolio"),
    prompt: phrase("chat:composer.home.ideas.photoPortfolio"),
  },
];

/**
 * Gives every idea a random rank, sorts by rank and keeps the first three, so one draw cannot hold
 * the same idea twice. With ranks 0.7, 0.1 and 0.4 for the first three ideas and higher ones for
 * the rest, the result is the second, the third and then the first. Ranks are fixed before sorting
 * because a comparator that called Math.random itself would give inconsistent answers. A new draw
 * knows nothing of the last one and may repeat some of its ideas.
 */
const drawIdeas = () =>
  homePromptIdeas
    .map((idea) => ({ idea, rank: Math.random() }))
    .toSorted((a, b) => a.rank - b.rank)
    .slice(0, 3)
    .map(({ idea }) => idea);

interface PromptIdeasProps {
  /**
   * Blocks the idea buttons and the one that draws again.
   */
  disabled: boolean;
  /**
   * Receives the full prompt in the user's language, not the label on the button.
   */
  onChoose: (prompt: string) => void;
}

/** Three ideas drawn at random, and the button that draws again. */
export function PromptIdeas({ disabled, onChoose }: PromptIdeasProps) {
  // The ideas name the "chat:" namespace in their keys; only the text of the last button comes
  // from "home".
  const { t } = useTranslator("home");
  // The function is passed, not called, so React runs it for the first render alone. Called here,
  // it would shuffle on each render and throw the result away.
  const [ideas, setIdeas] = useState(drawIdeas);
  return (
    <>
      {ideas.map(({ Icon, label, prompt }) => (
        <Button key={label.key} disabled={disabled} onClick={() => onChoose(t(prompt))}>
          <Icon />
          {t(label)}
        </Button>
      ))}
      <Button variant="ghost" disabled={disabled} onClick={() => setIdeas(drawIdeas())}>
        <Shuffle />
        {t("moreIdeas")}
      </Button>
    </>
  );
}
