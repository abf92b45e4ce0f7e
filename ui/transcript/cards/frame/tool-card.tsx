import {
  type ComponentProps,
  createContext,
  type ReactNode,
  type SyntheticEvent,
  use,
} from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Collapse } from "#ui/kit/collapse.tsx";
import { type Hue, hueColor } from "#ui/kit/hue.ts";
import { Status } from "#ui/kit/status.tsx";
import { Tile } from "#ui/kit/tile.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { CallState } from "./card-input.ts";
import type { Fold } from "./use-fold.ts";

interface CardLook {
  accentColor: Hue;
  state?: CallState;
  /** Gives the card a chevron, and lets a click on it open and close its body. */
  fold?: Fold;
}

/** The parts of a card take their colour and state from the card around them. */
const CardContext = createContext<CardLook & { isClickable?: boolean }>({ accentColor: "blue" });

/** True in a list that has a frame of its own: there the cards are its rows. */
export const ToolCardRows = createContext(false);

interface ToolCardProps extends Partial<CardLook>, Omit<ComponentProps<"div">, "onClick"> {
  /** The stripe at the left; without this it shows while the card is pending or aborted. */
  showAccent?: boolean;
  /** For a card that does something else than fold. */
  onClick?: () => void;
}

/** The frame of a card in the transcript. */
export function ToolCard({
  accentColor = "blue",
  state,
  fold,
  showAccent = state === "pending" || state === "asking" || state === "aborted",
  onClick = fold && (() => fold.setExpanded(!fold.isExpanded)),
  className,
  children,
  ...props
}: ToolCardProps) {
  const isRow = use(ToolCardRows);
  const stateStripe =
    state === "aborted" ? "danger" : state === "pending" || state === "asking" ? "accent" : null;
  return (
    <Card
      data-state={state}
      stripe={showAccent ? stateStripe : null}
      className={cn(
        "text-ui",
        onClick && "cursor-pointer transition-colors",
        onClick && !isRow && "hover:border-line-2",
        "outline-offset-1 outline-accent has-[[data-card-button]:focus-visible]:outline-2",
        isRow && "rounded-none border-0 border-t -outline-offset-2 hover:tint-hover",
        className,
      )}
      data-folds={fold && ""}
      onClick={onClick}
      {...props}
    >
      {showAccent && !stateStripe && (
        <span
          className="absolute inset-y-0 left-0 border-l-stripe"
          style={{ borderColor: hueColor(accentColor) }}
        />
      )}
      <CardContext value={{ accentColor, state, fold, isClickable: onClick !== undefined }}>
        {children}
      </CardContext>
    </Card>
  );
}

/** Keeps a click from folding the card around it. */
export const keepClick = (event: SyntheticEvent): void => event.stopPropagation();

interface ToolCardHeaderProps {
  icon: ReactNode;
  /** Stands at the right end, before the chevron: the status and buttons. */
  end?: ReactNode;
  children: ReactNode;
}

/**
 * In a card that takes clicks the title is the button for keyboards and screen readers, and its click
 * bubbles to the frame. The frame itself cannot be one, since it holds other controls.
 */
export function ToolCardHeader({ icon, end, children }: ToolCardHeaderProps) {
  const { accentColor, fold, isClickable } = use(CardContext);
  const title = "flex min-w-0 flex-1 items-center gap-2 overflow-hidden";
  return (
    <div className="flex min-h-tall items-center gap-2 px-2 select-none">
      <Tile hue={accentColor}>{icon}</Tile>
      {isClickable ? (
        <button
          type="button"
          data-card-button
          aria-expanded={fold?.isExpanded}
          className={cn(title, "cursor-pointer text-left outline-none")}
        >
          {children}
        </button>
      ) : (
        <div className={title}>{children}</div>
      )}
      {end}
      {fold && <Chevron open={fold.isExpanded} />}
    </div>
  );
}

const statusVariants = {
  pending: "busy",
  finished: "ok",
  warning: "warn",
  aborted: "danger",
  error: "danger",
  asking: "ask",
  waiting: "off",
  skipped: "off",
  cut: "off",
} as const;

/** What a card says about its states. */
export type CardLabels = Partial<Record<CallState, string | Phrase>>;

/** Shows the card's state if that has a label here; an empty label shows the icon alone. */
export function ToolCardStatus(labels: CardLabels) {
  const { state } = use(CardContext);
  const { t } = useTranslator();
  const label = state && labels[state];
  if (!state || label === undefined) return null;
  return (
    <Status variant={statusVariants[state]} className="shrink-0 whitespace-nowrap">
      {typeof label === "string" ? label : t(label)}
    </Status>
  );
}

export const didNotFinish = phrase("chat:transcript.cards.didNotFinish");

/** Is built when the card first opens, and then stays built. A click in it never folds the card. */
export function ToolCardBody({ children }: { children: ReactNode }) {
  const { fold } = use(CardContext);
  return (
    <div className="cursor-auto" onClick={keepClick}>
      <Collapse
        open={fold?.isExpanded ?? true}
        className="flex flex-col gap-2 px-2 pb-2 empty:hidden"
      >
        {children}
      </Collapse>
    </div>
  );
}

interface ToolCardBadgeProps {
  color?: Hue;
  className?: string;
  children?: ReactNode;
}

/** Renders nothing without a text. */
export function ToolCardBadge({ color, className, children }: ToolCardBadgeProps) {
  const { accentColor } = use(CardContext);
  if (!children) return null;
  return (
    <Badge hue={color ?? accentColor} className={className}>
      {children}
    </Badge>
  );
}

/** What the body holds, in a few words; it shows only while the card is closed. */
export function ToolCardTeaser({ children }: { children?: string }) {
  const { fold } = use(CardContext);
  if (!children || fold?.isExpanded) return null;
  return <span className="truncate pr-px text-2 italic">{children.slice(0, 200)}</span>;
}
