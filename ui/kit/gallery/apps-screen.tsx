/*
 * Shows a screen of sample projects for the gallery, with search, selection and a delete dialog
 * that work on local state. `AppsScreen` owns the search text and the selected names; the grid is
 * derived from both at each render, and `DeleteApps` receives the names to list. Deleting only
 * closes the dialog and shows a toast, as the list of apps is a constant. The sidebar is
 * independent of all this and has a search text of its own.
 */
import { ArrowLeft, Clock, Folder, FolderPlus, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { Button } from "../button.tsx";
import { Card } from "../card.tsx";
import { Checkbox } from "../checkbox.tsx";
import { Collapsible } from "../collapsible.tsx";
import { Dialog } from "../dialog.tsx";
import { IconButton } from "../icon-button.tsx";
import { NavRow } from "../nav-row.tsx";
import { Page, PageHeader } from "../page.tsx";
import { PictureCard } from "../picture-card.tsx";
import { SearchField } from "../search-field.tsx";
import { Tab, TabList, TabPanel, Tabs } from "../tabs.tsx";
import { WindowFrame } from "./window-frame.tsx";

/**
 * Vite replaces this call when it builds, so the pattern and the options have to be literals.
 * `eager` makes the result a plain record from relative path to picture URL, which can be read
 * during rendering without waiting.
 */
const pictures = import.meta.glob<string>("./pictures/*.svg", {
  query: "?url",
  import: "default",
  eager: true,
});
/**
 * "Tiny team CRM" becomes "./pictures/tiny-team-crm.svg". The result has to match a key of the
 * record exactly, so a new app needs a file named by this rule; without one the lookup gives
 * undefined.
 */
const pictureOf = (name: string) =>
  pictures[`./pictures/${name.toLowerCase().replaceAll(" ", "-")}.svg`];

/**
 * A name is also the React key, the entry in the selection and the source of the picture's path,
 * so no two may be the same.
 */
const apps = [
  "Slipway Sauna",
  "Night Bus",
  "Seed Ledger",
  "Travel memory map",
  "Pantry recipe planner",
  "Tiny team CRM",
  "Bike kitchen rota",
  "Choir library",
  "Ferry timetable research",
  "Personal launch page",
  "Wool weight",
  "Quiz night",
];

export function AppsScreen() {
  const [search, setSearch] = useState("");
  // These have to be spelled as in `apps`, or they would count as selected without a card to show
  // it.
  const [selected, setSelected] = useState(["Tiny team CRM", "Bike kitchen rota"]);
  // Both sides are put in lower case: "night" finds "Night Bus" and "Quiz night". An empty search
  // finds all, since every string includes the empty one. The selection is not filtered, so a
  // selected app that the search hides still counts and is still passed to `DeleteApps`.
  const shown = apps.filter((name) => name.toLowerCase().includes(search.toLowerCase()));
  // Makes a new array each time, because React skips the update when it gets the same one back. A
  // newly selected name goes to the end, so the delete dialog lists names in the order they were
  // picked.
  const toggle = (name: string) =>
    setSelected(
      selected.includes(name) ? selected.filter((other) => other !== name) : [...selected, name],
    );
  // Card and checkbox both call `toggle`, and they are siblings: with the checkbox inside the
  // card, one click could toggle twice and change nothing. "Select all visible" replaces the
  // selection instead of adding to it, so after a search for "night" just those two apps remain
  // selected, whatever was selected before.
  return (
    <WindowFrame section="" sidebar={<Projects />}>
      <Page width="full">
        <PageHeader
          back={
            <Button variant="ghost" size="sm">
              <ArrowLeft />
              Go Back
            </Button>
          }
          kicker="Local workspace"
          title="Projects"
          className="mb-3"
        />
        <SearchField
          size="lg"
          placeholder="Search apps..."
          value={search}
          onValueChange={setSearch}
          className="mb-2 max-w-md"
        />
        <Tabs defaultValue="projects">
          <TabList>
            <Tab value="projects">Projects</Tab>
            <Tab value="collections">Collections</Tab>
          </TabList>
          <TabPanel value="projects">
            <div className="flex flex-wrap items-center gap-2 py-3">
              <span className="flex-1 font-semibold tabular-nums">{selected.length} selected</span>
              <Button variant="ghost" onClick={() => setSelected(shown)}>
                Select all visible
              </Button>
              <Button variant="ghost" onClick={() => setSelected([])}>
                Cancel
              </Button>
              <Button>
                <FolderPlus />
                Add to collection ({selected.length})
              </Button>
              <DeleteApps names={selected} />
            </div>
            <div className="grid grid-cols-[repeat(auto-fill,minmax(var(--container-tab),1fr))] gap-4">
              {shown.map((name) => (
                <div key={name} className="relative">
                  <PictureCard
                    title={name}
                    src={pictureOf(name)}
                    selected={selected.includes(name)}
                    onClick={() => toggle(name)}
                  />
                  <Checkbox
                    aria-label={`Select ${name}`}
                    checked={selected.includes(name)}
                    onCheckedChange={() => toggle(name)}
                    className="absolute top-2 left-2"
                  />
                </div>
              ))}
            </div>
          </TabPanel>
        </Tabs>
      </Page>
    </WindowFrame>
  );
}

/**
 * Lists the names it is given and asks before deleting. The trigger is disabled for an empty list,
 * so the dialog is not opened with nothing to delete. As an `alert` it ignores clicks outside and
 * has to be answered or left with Escape.
 */
function DeleteApps({ names }: { names: string[] }) {
  // Held here although there is a `trigger`: the trigger opens the dialog through `onOpenChange`,
  // but the footer's buttons are ordinary ones and need `setOpen` to close it.
  const [isOpen, setOpen] = useState(false);
  // Shared by the title, the button and the toast, so that all three give the same number.
  const count = `${names.length} apps`;
  const remove = () => {
    setOpen(false);
    toast.success(`Deleted ${count}`);
  };
  return (
    <Dialog
      alert
      open={isOpen}
      onOpenChange={setOpen}
      trigger={
        <Button variant="danger-line" disabled={names.length === 0}>
          <Trash2 />
          Delete ({names.length})
        </Button>
      }
      title={`Delete ${count}?`}
      description="This action is irreversible. All app files, local directories, and chat histories will be permanently deleted."
      footer={
        <>
          <Button onClick={() => setOpen(false)}>Cancel</Button>
          <Button variant="danger" onClick={remove}>
            Delete {count}
          </Button>
        </>
      }
    >
      <Card variant="sunken" className="max-h-xs overflow-y-auto px-3 py-1">
        {names.map((name) => (
          <div key={name} className="truncate py-0.5">
            {name}
          </div>
        ))}
      </Card>
      <Checkbox
        className="mt-4"
        label="Keep project files on disk"
        description="Preserves all source code and local project folders on disk, removing only the metadata and chats from Morvint Studio."
      />
    </Dialog>
  );
}

function Projects() {
  const [search, setSearch] = useState("");
  // Used in both headings below. An element is only a description, so React makes a separate
  // button in each place.
  const add = (
    <IconButton size="sm" label="New">
      <Plus />
    </IconButton>
  );
  return (
    <>
      <SearchField
        placeholder="Search"
        shortcut="mod+k"
        value={search}
        onValueChange={setSearch}
        className="mb-2"
      />
      <Collapsible variant="sidebar" title="Tasks" defaultOpen actions={add}>
        <NavRow icon={<Clock className="icon-14" />}>Weekly project summary</NavRow>
        <NavRow icon={<Clock className="icon-14" />}>Check the harbour gauge</NavRow>
      </Collapsible>
      <Collapsible
        variant="sidebar"
        title="Coding Projects"
        defaultOpen
        actions={add}
        className="mt-2"
      >
        <NavRow trailing="2 hours ago">Slipway Sauna</NavRow>
        <NavRow trailing="4 days ago">Night Bus</NavRow>
        <NavRow icon={<Folder className="icon-14" />} trailing="3">
          Club tools
        </NavRow>
        <NavRow trailing="12 days ago">Pantry recipe planner</NavRow>
      </Collapsible>
    </>
  );
}
