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
import { useTranslator } from "#ui/base/translations/translator.ts";

const homePromptIdeas = [
  {
    Icon: ChefHat,
    label: "Pantry recipe planner",
    prompt:
      "Build a pantry recipe planner where I can enter ingredients I already have, get meal ideas, save favorites, and generate a weekly grocery list.",
  },
  {
    Icon: MapIcon,
    label: "Travel memory map",
    prompt:
      "Build a travel memory map with pins for places I have visited, a photo and a note for each, filters by year, and a timeline of my trips.",
  },
  {
    Icon: Users,
    label: "Tiny team CRM",
    prompt:
      "Build a CRM for a tiny team with a contact list, a deal pipeline, notes on every conversation, follow-up reminders, and a monthly summary.",
  },
  {
    Icon: Rocket,
    label: "Personal launch page",
    prompt:
      "Build a personal launch page with a bold introduction, featured projects, testimonials, a waitlist form, and links to my profiles.",
  },
  {
    Icon: Flame,
    label: "Habit streak tracker",
    prompt:
      "Build a habit tracker with daily check-ins, streak counts, a calendar heatmap, weekly goals, and a page of personal records.",
  },
  {
    Icon: Wallet,
    label: "Shared expense splitter",
    prompt:
      "Build an expense splitter where friends can form groups, add expenses, split them evenly or by share, see who owes whom, and settle up.",
  },
  {
    Icon: BookOpen,
    label: "Reading journal",
    prompt:
      "Build a reading journal with shelves for my books, page progress, ratings, saved quotes, and a yearly reading goal.",
  },
  {
    Icon: Dumbbell,
    label: "Workout log",
    prompt:
      "Build a workout log with reusable routines, quick entry of sets and weights, a rest timer, personal bests, and progress charts.",
  },
  {
    Icon: CalendarCheck,
    label: "Studio booking page",
    prompt:
      "Build a booking page for a small studio with a list of services, a calendar of free slots, a booking form, and an overview of appointments.",
  },
  {
    Icon: GraduationCap,
    label: "Flashcard trainer",
    prompt:
      "Build a flashcard trainer with decks, a card editor, spaced repetition, keyboard shortcuts, and statistics of what I have learned.",
  },
  {
    Icon: Sprout,
    label: "Plant care calendar",
    prompt:
      "Build a plant care calendar with a profile for each plant, watering schedules, a list of what is due today, and a growth diary.",
  },
  {
    Icon: Receipt,
    label: "Freelance invoice maker",
    prompt:
      "Build an invoice maker for freelancers with saved clients, line items, tax calculation, a printable preview, and payment status.",
  },
  {
    Icon: Kanban,
    label: "Project kanban board",
    prompt:
      "Build a kanban board with custom columns, drag-and-drop cards, labels, due dates, and a search across all tasks.",
  },
  {
    Icon: Store,
    label: "Handmade goods shop",
    prompt:
      "Build an online shop for handmade goods with a product gallery, category filters, product pages, a shopping cart, and a checkout form.",
  },
  {
    Icon: PartyPopper,
    label: "Event RSVP site",
    prompt:
      "Build an event site with a countdown, the schedule, an RSVP form with meal choices, directions, and a guest list for the host.",
  },
  {
    Icon: Camera,
    label: "Photo portfolio",
    prompt:
      "Build a photography portfolio with themed albums, a masonry gallery, a full-screen viewer, an about page, and a contact form.",
  },
];

const drawIdeas = () =>
  homePromptIdeas
    .map((idea) => ({ idea, rank: Math.random() }))
    .toSorted((a, b) => a.rank - b.rank)
    .slice(0, 3)
    .map(({ idea }) => idea);

interface PromptIdeasProps {
  disabled: boolean;
  onChoose: (prompt: string) => void;
}

/** Three ideas drawn at random, and the button that draws again. */
export function PromptIdeas({ disabled, onChoose }: PromptIdeasProps) {
  const { t } = useTranslator("home");
  const [ideas, setIdeas] = useState(drawIdeas);
  return (
    <>
      {ideas.map(({ Icon, label, prompt }) => (
        <Button key={label} disabled={disabled} onClick={() => onChoose(prompt)}>
          <Icon />
          {label}
        </Button>
      ))}
      <Button variant="ghost" disabled={disabled} onClick={() => setIdeas(drawIdeas())}>
        <Shuffle />
        {t("moreIdeas")}
      </Button>
    </>
  );
}
