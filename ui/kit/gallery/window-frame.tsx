/*
 * Draws a whole application window around a screen: a title bar with tabs, a sidebar and the main
 * area. The caller supplies the upper sidebar and the content, while the tabs, the lower
 * navigation and the economy switch are the same for each screen. The only state is that switch.
 */
import {
  ArrowLeft,
  Bot,
  CalendarDays,
  CircleQuestionMark,
  Leaf,
  LibraryBig,
  Settings2,
} from "lucide-react";
import { type ReactNode, useState } from "react";
import { Logo } from "../logo/logo.tsx";
import { Dot } from "../dot.tsx";
import { IconButton } from "../icon-button.tsx";
import { NavRow } from "../nav-row.tsx";
import { StripTab } from "../strip-tab.tsx";
import { Switch } from "../switch.tsx";

interface WindowFrameProps {
  /**
   * Compared with the names of the places in the lower navigation. "Settings" marks that row; a
   * name that is not among them marks none.
   */
  section: string;
  /** The upper part of the sidebar. */
  sidebar: ReactNode;
  /**
   * Fills the main area, which does not scroll by itself, so a tall screen has to bring its own
   * scrolling.
   */
  children: ReactNode;
}

const places = [
  { name: "Coworkers", icon: <Bot /> },
  { name: "Planner", icon: <CalendarDays /> },
  { name: "Settings", icon: <Settings2 /> },
  { name: "Library", icon: <LibraryBig /> },
  { name: "Help", icon: <CircleQuestionMark /> },
];

/**
 * The texts are the React keys of the tabs, so no two may be equal. The second one, at index 1,
 * carries the dot for a new answer, so reordering them moves the dot to another chat.
 */
const chats = ["Add tide times to front page", "Booking form validation", "Night Bus stop search"];

/** A window as the screens stand in it. */
export function WindowFrame({ section, sidebar, children }: WindowFrameProps) {
  // Colours the leaf and drives the switch, and goes no further than this frame.
  const [isEconomy, setEconomy] = useState(false);
  return (
    <div className="flex h-full flex-col bg-frame">
      <header className="flex h-bar shrink-0 items-end">
        <div className="flex h-full w-sidebar items-center gap-2 pt-1 pr-2 pl-3">
          <Logo />
          <span className="truncate">
            <b className="font-semibold">Slipway Sauna</b> <span className="text-3">Studio</span>
          </span>
        </div>
        <div className="flex min-w-0 flex-1 items-end gap-1">
          {chats.map((chat, at) => (
            <StripTab
              key={chat}
              onSelect={() => {}}
              onClose={() => {}}
              trailing={at === 1 && <Dot variant="accent" label="New answer" />}
            >
              {chat}
            </StripTab>
          ))}
        </div>
      </header>
      <div className="flex min-h-0 flex-1">
        <aside className="flex w-sidebar shrink-0 flex-col pt-1">
          <div className="min-h-0 flex-1 overflow-y-auto px-2">{sidebar}</div>
          <nav className="border-t p-2">
            {places.map(({ name, icon }) => (
              <NavRow key={name} icon={icon} active={name === section}>
                {name}
              </NavRow>
            ))}
            <label className="mt-2 flex h-control items-center gap-2 px-2">
              <Leaf className={isEconomy ? "text-accent" : "text-2"} />
              <span className="flex-1">Economy</span>
              <Switch checked={isEconomy} onCheckedChange={setEconomy} />
            </label>
          </nav>
        </aside>
        <main className="min-w-0 flex-1 border-t border-l bg-paper">{children}</main>
      </div>
    </div>
  );
}

/**
 * The label names the arrow button, which shows only an icon, while the children are the visible
 * heading beside it.
 */
export function BackRow({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="mb-2 flex items-center gap-1">
      <IconButton label={label}>
        <ArrowLeft />
      </IconButton>
      <span className="font-semibold">{children}</span>
    </div>
  );
}
