/*
 * Renders the toolbar of the document editor and changes no document itself: each control hands
 * its choice to a callback in the props. What shows as pressed comes from two sources. Bold and
 * the like are asked of the browser for the current selection, through a small store that is read
 * again on each selection change or input. Style, alignment and bullets come from `look`, so they
 * follow the state of the caller.
 */
import {
  AlignCenter,
  AlignJustify,
  AlignLeft,
  AlignRight,
  Bold,
  Italic,
  List,
  MessageSquareText,
  Minus,
  Strikethrough,
  Table,
  Underline,
} from "lucide-react";
import { useSyncExternalStore } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Select } from "#ui/kit/select.tsx";
import { showOptions } from "#ui/base/translations/options.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { ToolbarGroup } from "../toolbar.tsx";
import type { InsertedKind, ParagraphLook } from "./blocks.ts";

/**
 * `command` serves twice: `queryCommandState` gets it to find what is pressed, and `onFormat` gets
 * it on a click.
 */
const formats = [
  { command: "bold", label: phrase("home:files.office.boldCtrlB"), icon: <Bold /> },
  { command: "italic", label: phrase("home:files.office.italicCtrlI"), icon: <Italic /> },
  { command: "underline", label: phrase("home:files.office.underlineCtrlU"), icon: <Underline /> },
  {
    command: "strikeThrough",
    label: phrase("home:files.office.strikethrough"),
    icon: <Strikethrough />,
  },
];

const alignments = [
  { alignment: "left", label: phrase("home:files.office.alignLeft"), icon: <AlignLeft /> },
  { alignment: "center", label: phrase("home:files.office.alignCenter"), icon: <AlignCenter /> },
  { alignment: "right", label: phrase("home:files.office.alignRight"), icon: <AlignRight /> },
  { alignment: "justify", label: phrase("home:files.office.justify"), icon: <AlignJustify /> },
] as const;

const insertions = [
  { kind: "table", label: phrase("home:files.office.insertTable"), icon: <Table /> },
  {
    kind: "callout",
    label: phrase("home:files.office.insertCalloutContainer"),
    icon: <MessageSquareText />,
  },
  { kind: "divider", label: phrase("home:files.office.insertHorizontalDivider"), icon: <Minus /> },
] as const;

/**
 * Level 0 stands for normal text, hence the test for truth; 1 to 4 put their number in the label.
 */
const headings = [0, 1, 2, 3, 4].map((value) => ({
  value,
  label: value
    ? phrase("home:files.office.heading", { value })
    : phrase("home:files.office.normal"),
}));

/**
 * Stands outside the component so that it stays the same function: a new one on each render would
 * make React unsubscribe and subscribe again.
 */
function watchSelection(onChange: () => void) {
  const events = ["selectionchange", "input"];
  for (const name of events) document.addEventListener(name, onChange);
  return () => events.forEach((name) => document.removeEventListener(name, onChange));
}

/**
 * React compares snapshots with `Object.is`, so they have to be equal while nothing has changed. A
 * joined string such as "bold,italic" is; a fresh array would count as a change each time and
 * render without end. The toolbar searches it with `includes`, which works because no command name
 * contains another.
 */
const pressedCommands = () =>
  formats
    .map(({ command }) => command)
    .filter((command) => document.queryCommandState(command))
    .join();

interface DocumentControlsProps {
  /** The look of the focused block; a table cell has none. */
  look?: ParagraphLook;
  focusedArea?: HTMLElement;
  onFormat: (command: string) => void;
  /**
   * Gets just the property that changes, such as `{ headingLevel: 2 }`, so the caller has to merge
   * it into the present look.
   */
  onLook: (change: Partial<ParagraphLook>) => void;
  onInsert: (kind: InsertedKind) => void;
}

export function DocumentControls(props: DocumentControlsProps) {
  const { t } = useTranslator("home");
  const { look, focusedArea, onFormat, onLook, onInsert } = props;
  const pressed = useSyncExternalStore(watchSelection, pressedCommands);
  return (
    <>
      <ToolbarGroup>
        <Select
          aria-label={t("files.office.paragraphStyle")}
          className="mr-1 h-slim w-auto min-w-thumb-md text-small"
          options={showOptions(headings, t)}
          finalFocus={() => focusedArea ?? null}
          value={look?.headingLevel ?? 0}
          onValueChange={(headingLevel) => onLook({ headingLevel })}
        />
        {formats.map(({ command, label, icon }) => (
          <IconButton
            key={command}
            size="sm"
            label={t(label)}
            pressed={pressed.includes(command)}
            onClick={() => onFormat(command)}
          >
            {icon}
          </IconButton>
        ))}
      </ToolbarGroup>
      <ToolbarGroup>
        {alignments.map(({ alignment, label, icon }) => (
          <IconButton
            key={alignment}
            size="sm"
            label={t(label)}
            pressed={look?.alignment === alignment}
            onClick={() => onLook({ alignment })}
          >
            {icon}
          </IconButton>
        ))}
        <IconButton
          size="sm"
          label={t("files.office.bulletList")}
          pressed={look?.bulleted ?? false}
          onClick={() => onLook({ bulleted: !look?.bulleted })}
        >
          <List />
        </IconButton>
      </ToolbarGroup>
      <ToolbarGroup>
        {insertions.map(({ kind, label, icon }) => (
          <IconButton key={kind} size="sm" label={t(label)} onClick={() => onInsert(kind)}>
            {icon}
          </IconButton>
        ))}
      </ToolbarGroup>
    </>
  );
}
