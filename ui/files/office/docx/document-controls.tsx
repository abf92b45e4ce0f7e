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
import { type MouseEvent, useSyncExternalStore } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Select } from "#ui/kit/select.tsx";
import { ToolbarRule } from "../toolbar.tsx";
import type { InsertedKind, ParagraphLook } from "./blocks.ts";

const formats = [
  { command: "bold", label: "Bold (Ctrl+B)", icon: <Bold /> },
  { command: "italic", label: "Italic (Ctrl+I)", icon: <Italic /> },
  { command: "underline", label: "Underline (Ctrl+U)", icon: <Underline /> },
  { command: "strikeThrough", label: "Strikethrough", icon: <Strikethrough /> },
];

const alignments = [
  { alignment: "left", label: "Align Left", icon: <AlignLeft /> },
  { alignment: "center", label: "Align Center", icon: <AlignCenter /> },
  { alignment: "right", label: "Align Right", icon: <AlignRight /> },
  { alignment: "justify", label: "Justify", icon: <AlignJustify /> },
] as const;

const insertions = [
  { kind: "table", label: "Insert Table", icon: <Table /> },
  { kind: "callout", label: "Insert Callout Container", icon: <MessageSquareText /> },
  { kind: "divider", label: "Insert Horizontal Divider", icon: <Minus /> },
] as const;

const headings = [0, 1, 2, 3, 4].map((value) => ({
  value,
  label: value ? `Heading ${value}` : "Normal",
}));

function watchSelection(onChange: () => void) {
  const events = ["selectionchange", "input"];
  for (const name of events) document.addEventListener(name, onChange);
  return () => events.forEach((name) => document.removeEventListener(name, onChange));
}

const pressedCommands = () =>
  formats
    .map(({ command }) => command)
    .filter((command) => document.queryCommandState(command))
    .join();

/** A press on these buttons leaves the caret in the text. */
const button = { size: "sm", onMouseDown: (event: MouseEvent) => event.preventDefault() } as const;

interface DocumentControlsProps {
  /** Of the focused block; a table cell has none. */
  look?: ParagraphLook;
  focusedArea?: HTMLElement;
  onFormat: (command: string) => void;
  onLook: (change: Partial<ParagraphLook>) => void;
  onInsert: (kind: InsertedKind) => void;
}

export function DocumentControls(props: DocumentControlsProps) {
  const { look, focusedArea, onFormat, onLook, onInsert } = props;
  const pressed = useSyncExternalStore(watchSelection, pressedCommands);
  return (
    <>
      <Select
        aria-label="Paragraph style"
        className="mr-1 h-slim w-auto min-w-thumb-md text-small"
        options={headings}
        finalFocus={() => focusedArea ?? null}
        value={look?.headingLevel ?? 0}
        onValueChange={(headingLevel) => onLook({ headingLevel })}
      />
      {formats.map(({ command, label, icon }) => (
        <IconButton
          key={label}
          {...button}
          label={label}
          pressed={pressed.includes(command)}
          onClick={() => onFormat(command)}
        >
          {icon}
        </IconButton>
      ))}
      <ToolbarRule />
      {alignments.map(({ alignment, label, icon }) => (
        <IconButton
          key={label}
          {...button}
          label={label}
          pressed={look?.alignment === alignment}
          onClick={() => onLook({ alignment })}
        >
          {icon}
        </IconButton>
      ))}
      <IconButton
        {...button}
        label="Bullet list"
        pressed={look?.bulleted ?? false}
        onClick={() => onLook({ bulleted: !look?.bulleted })}
      >
        <List />
      </IconButton>
      <ToolbarRule />
      {insertions.map(({ kind, label, icon }) => (
        <IconButton key={label} {...button} label={label} onClick={() => onInsert(kind)}>
          {icon}
        </IconButton>
      ))}
    </>
  );
}
