/*
 * Draws the kit's basic controls on one sheet so that their looks can be compared side by side.
 * Controls lays out four columns and holds no state itself; a section that must react to clicks is
 * a component of its own with useState inside, so a click there renders that section again and not
 * the whole sheet. Looks that would need a pointer or the keyboard are asked for with a data-pose
 * attribute, while disabled, busy, pressed and the like go in as ordinary props. The data is
 * sample text, and nothing picked here leaves the component that holds it.
 */
import {
  ArrowUp,
  Database,
  FileCodeCorner,
  Folder,
  FolderOpen,
  History,
  PanelRight,
  RotateCw,
  Search,
  Settings2,
  SquareDashedMousePointer,
  TriangleAlert,
} from "lucide-react";
import { type ReactNode, useState } from "react";
import { Avatar } from "../avatar.tsx";
import { Badge } from "../badge.tsx";
import { Banner } from "../banner.tsx";
import { LoadFailure } from "../load-failure.tsx";
import { Button, type ButtonProps } from "../button.tsx";
import { Card } from "../card.tsx";
import { Checkbox } from "../checkbox.tsx";
import { Chevron } from "../chevron.tsx";
import { Choice } from "../choice.tsx";
import { CodeBlock } from "../code-block.tsx";
import { ColorField } from "../color-field.tsx";
import { CountField } from "../count-field.tsx";
import { Count } from "../count.tsx";
import { Dot } from "../dot.tsx";
import { EmptyState } from "../empty-state.tsx";
import { Field } from "../field.tsx";
import { IconButton } from "../icon-button.tsx";
import { NavRow } from "../nav-row.tsx";
import { Progress } from "../progress.tsx";
import { RadioGroup } from "../radio-group.tsx";
import { SearchField } from "../search-field.tsx";
import { Select } from "../select.tsx";
import { Skeleton } from "../skeleton.tsx";
import { Spinner } from "../spinner.tsx";
import { Status } from "../status.tsx";
import { StripTab } from "../strip-tab.tsx";
import { Switch } from "../switch.tsx";
import { Table } from "../table.tsx";
import { Tab, TabList, Tabs } from "../tabs.tsx";
import { TextArea } from "../text-area.tsx";
import { TextField } from "../text-field.tsx";
import { TileChoice } from "../tile-choice.tsx";
import { Tile } from "../tile.tsx";
import { Tree, TreeRow } from "../tree.tsx";
import { Column, Group, Sheet } from "./sheet.tsx";

/**
 * One pair for each row of the button grid: the variant, then the word on the button. The type is
 * taken from ButtonProps, which ties these names to the variants Button accepts. The danger-line
 * variant is not in this list; Controls draws it once, below the grid.
 */
const buttons: [variant: ButtonProps["variant"], label: string][] = [
  ["ask", "Allow"],
  ["ink", "Save"],
  ["line", "Edit"],
  ["ghost", "Undo"],
  ["danger", "Delete"],
];
/**
 * Shared by the button grid and the row of icon buttons. The off state is left out because it also
 * needs the disabled prop: the grid adds it as a fifth pose, and the icon row writes its disabled
 * sample by hand. "hover press" is one entry with two words, since a pointer that presses a button
 * is also over it.
 */
const poses = ["rest", "hover", "hover press", "focus"];

/**
 * Short samples are written in place, and those with state or a longer body are components without
 * props, so a section can move to another column without any wiring. CountField gets a fixed
 * 128000 and a handler that does nothing, so it is handed the same value on each render. The plain
 * text fields use defaultValue instead, which needs no state here.
 */
export function Controls() {
  // The button grid fills row by row, so the headings must keep the order of poses plus off: 5
  // headings, then 5 variants times 5 poses, which makes 25 buttons in 5 rows. A sixth pose would
  // need a sixth heading and a sixth grid column, or the cells after it would slide under the
  // wrong heading. The code sample further down is a template literal, which keeps its line breaks
  // and leading spaces; that is why its later lines start at the left edge and must not be
  // indented with the markup.
  return (
    <Sheet>
      <Column>
        <Group title="Button">
          <div className="grid grid-cols-5 gap-2 text-micro text-3">
            {["Rest", "Hover", "Press", "Focus", "Off"].map((name) => (
              <span key={name}>{name}</span>
            ))}
            {buttons.map(([variant, label]) =>
              [...poses, "off"].map((pose) => (
                <Button
                  key={variant + pose}
                  variant={variant}
                  data-pose={pose}
                  disabled={pose === "off"}
                  className="px-0"
                >
                  {label}
                </Button>
              )),
            )}
          </div>
          <div className="mt-2 flex gap-2">
            <Button busy>Saving...</Button>
            <Button size="sm">Small</Button>
            <Button size="sm" variant="danger-line">
              Delete
            </Button>
          </div>
        </Group>
        <Group title="Icon button">
          <div className="flex justify-between">
            {poses.map((pose) => (
              <IconButton key={pose} label="Restart App" data-pose={pose}>
                <RotateCw />
              </IconButton>
            ))}
            <IconButton label="Restart App" disabled>
              <RotateCw />
            </IconButton>
            <IconButton label="Preview" pressed>
              <PanelRight />
            </IconButton>
            <IconButton label="Select component" shortcut="mod+shift+c" variant="tool" pressed>
              <SquareDashedMousePointer />
            </IconButton>
            <IconButton label="Send" variant="ink">
              <ArrowUp />
            </IconButton>
          </div>
        </Group>
        <Group title="Text field">
          <div className="grid grid-cols-2 gap-2">
            <TextField placeholder="E.g., My Provider" aria-label="Name" />
            <TextField defaultValue="Harbour models" data-pose="hover" aria-label="Name" />
            <TextField defaultValue="Harbour mod" data-pose="focus" aria-label="Name" />
            <TextField defaultValue="my-provider" disabled aria-label="Name" />
            <CountField value="128000" onValueChange={() => {}} aria-label="Context window" />
          </div>
          <Field label="App name" error="An app with this name already exists." className="mt-2">
            <TextField defaultValue="Slipway Sauna" />
          </Field>
        </Group>
        <ChosenValues />
        <Group title="Switch, checkbox">
          <SwitchStates />
        </Group>
      </Column>
      <Column>
        <TabsAndChoice />
        <MoreFields />
      </Column>
      <Column>
        <Badges />
        <Banners />
        <Group title="Progress, skeleton">
          <div className="mb-1.5 flex justify-between text-small text-2">
            downloading 62%
            <Status variant="busy">Writing...</Status>
          </div>
          <Progress value={62} aria-label="Download" />
          <div className="mt-3 flex items-center gap-3">
            <Skeleton className="size-control rounded-2" />
            <div className="grid flex-1 gap-1.5">
              <Skeleton className="w-2/3" />
              <Skeleton className="h-2 w-2/5" />
            </div>
          </div>
        </Group>
        <Group title="Empty state">
          <Card>
            <EmptyState
              icon={<TriangleAlert />}
              title="No Problems Report"
              action={<Button size="sm">Run checks</Button>}
            >
              Run checks to scan your app for TypeScript errors and other problems.
            </EmptyState>
          </Card>
        </Group>
        <Group title="Table rows">
          <Findings />
        </Group>
      </Column>
      <Column>
        <ChatTabs />
        <Group title="Tree rows">
          <Files />
        </Group>
        <Group title="Code block">
          <CodeBlock
            language="typescript"
            code={`// minutes either side of high water
const window = 45;
export const isNear = (at, high) =>
  high.some((t) => gap(t, at) < window);`}
          />
        </Group>
        <ToolCards />
        <Group title="Navigation row">
          <div className="grid grid-cols-2 gap-1 rounded-2 bg-frame p-1.5">
            <NavRow icon={<Settings2 />}>Rest</NavRow>
            <NavRow icon={<Settings2 />} data-pose="hover">
              Hover
            </NavRow>
            <NavRow icon={<Settings2 />} active>
              Active
            </NavRow>
            <NavRow icon={<Settings2 />} data-pose="focus">
              Focus
            </NavRow>
          </div>
        </Group>
      </Column>
    </Sheet>
  );
}

/**
 * Shared by both selects in ChosenValues. The value is what the state holds and the label is what
 * people read, so "default" stands for "Default (3)". Kept outside the component, the array is
 * made once and stays the same object across renders.
 */
const contextSizes = [
  {
    value: "economy",
    label: "Economy (2)",
    description: "Minimal context to reduce token usage.",
  },
  {
    value: "default",
    label: "Default (3)",
    description: "Balanced context size for most conversations.",
  },
];

/**
 * Shows an active chat tab next to one in the hover pose, each with its own trailing mark.
 * Selecting a tab swaps the two roles; closing does nothing, so both tabs stay.
 */
function ChatTabs() {
  // Holds a title, not an index, and must equal a key of the record below for a tab to show as
  // active.
  const [active, setActive] = useState("Tide times");
  // Maps a tab's title to the mark at its end. The titles double as React keys and as the value of
  // the active tab, so they have to be unique, which an object's keys are. Object.entries keeps
  // the order written here for names like these; a title made only of digits would jump to the
  // front.
  const news: Record<string, ReactNode> = {
    "Tide times": <Spinner className="text-accent" />,
    Bookings: <Dot variant="accent" label="New answer" />,
  };
  // With "Tide times" active, "Bookings" gets the hover pose; after a click on "Bookings" it is
  // the other way round. min-w-0 lets a tab get narrower than its title, which a flex item
  // otherwise refuses to do.
  return (
    <Group title="Chat tab">
      <div className="flex gap-1 rounded-2 border bg-frame px-2 pt-1">
        {Object.entries(news).map(([title, trailing]) => (
          <StripTab
            key={title}
            active={title === active}
            data-pose={title === active ? "" : "hover"}
            trailing={trailing}
            onSelect={() => setActive(title)}
            onClose={() => {}}
            className="min-w-0"
          >
            {title}
          </StripTab>
        ))}
      </div>
    </Group>
  );
}

/**
 * Puts a working select beside a disabled one, both with the same options.
 */
function ChosenValues() {
  // Starts on a value that is present in contextSizes, so the first select opens with a real
  // choice. A value missing from that list would match no option.
  const [size, setSize] = useState("default");
  // The disabled select gets null, meaning nothing is chosen, together with a placeholder. It does
  // not read size, so a choice in the first select leaves it as it is.
  return (
    <Group title="Select">
      <div className="grid grid-cols-2 gap-2">
        <Select
          aria-label="Context size"
          value={size}
          onValueChange={setSize}
          options={contextSizes}
        />
        <Select
          aria-label="Context size"
          disabled
          value={null}
          placeholder="Not available"
          onValueChange={setSize}
          options={contextSizes}
        />
      </div>
    </Group>
  );
}

/**
 * Draws the switch and the checkbox, on and off, in three poses each. They start from
 * defaultChecked, so no state is held here and each one can be flipped without affecting its
 * neighbours.
 */
function SwitchStates() {
  // The grid has 4 columns, one for the row's name and three of 56px. The cells run on without row
  // elements: 4 headings, then a name and 3 controls for each of 4 rows, 20 cells in all. Each row
  // must therefore give exactly 4 cells, or the rows below it shift. Both blocks use the same
  // keys, such as "name true" and "resttrue"; that works because React compares keys only within
  // one array, and each row is an array of its own.
  return (
    <div className="grid grid-cols-[1fr_repeat(3,56px)] items-center gap-y-1.5">
      {["", "Rest", "Focus", "Off"].map((name) => (
        <span key={name} className="text-micro text-3">
          {name}
        </span>
      ))}
      {[true, false].map((on) => [
        <span key={`name ${on}`}>{on ? "On" : "Not on"}</span>,
        ...["rest", "focus", "off"].map((pose) => (
          <Switch
            key={pose + on}
            aria-label={pose}
            defaultChecked={on}
            disabled={pose === "off"}
            data-pose={pose}
          />
        )),
      ])}
      {[true, false].map((on) => [
        <span key={`name ${on}`}>{on ? "Checked" : "Empty"}</span>,
        ...["rest", "focus", "off"].map((pose) => (
          <Checkbox
            key={pose + on}
            aria-label={pose}
            defaultChecked={on}
            disabled={pose === "off"}
            data-pose={pose}
          />
        )),
      ])}
    </div>
  );
}

/**
 * Sets tabs beside the segmented choice. Tabs gets only a starting value, while Choice gets its
 * value and change handler from here.
 */
function TabsAndChoice() {
  // A sample value only. It is separate from the theme state in Gallery, so picking "dark" here
  // moves the choice but does not change the page's colours.
  const [theme, setTheme] = useState("system");
  // There are no panels under these tabs, so choosing one changes just the tab list. The third tab
  // is there for its disabled look.
  return (
    <Group title="Tabs, choice">
      <Tabs defaultValue="projects">
        <TabList>
          <Tab value="projects">Projects</Tab>
          <Tab value="collections">Collections</Tab>
          <Tab value="shared" disabled>
            Shared
          </Tab>
        </TabList>
      </Tabs>
      <Choice
        aria-label="Theme"
        className="mt-3"
        value={theme}
        onValueChange={setTheme}
        options={[
          { value: "system", label: "System" },
          { value: "light", label: "Light" },
          { value: "dark", label: "Dark" },
        ]}
      />
    </Group>
  );
}

/**
 * Gathers the larger form controls in one column. It returns a fragment, not a wrapper element, so
 * its groups become direct children of the Column beside those of TabsAndChoice and take the same
 * spacing.
 */
function MoreFields() {
  // Starts with text in it so that the busy search field is shown filled.
  const [search, setSearch] = useState("tide");
  // A six-digit hex string, passed to ColorField as it is and replaced by whatever the field
  // reports.
  const [color, setColor] = useState("#0d4b50");
  // Shared by the radio buttons and the tiles. Picking "docker" in one selects it in the other as
  // well, so the values in both option lists must be spelled alike.
  const [runtime, setRuntime] = useState("local");
  // "cloud" is offered only by the radio group and is disabled there. If it could be picked,
  // runtime would hold a value the tiles have no option for, and no tile would match. The
  // checkboxes and the switch above keep their own state; "Select all visible" is given as
  // indeterminate, the look for a list that is partly selected.
  return (
    <>
      <Group title="Search field">
        <div className="grid gap-2">
          <SearchField placeholder="Search" shortcut="mod+k" value="" onValueChange={setSearch} />
          <SearchField placeholder="Search" busy value={search} onValueChange={setSearch} />
        </div>
      </Group>
      <Group title="Text area">
        <Field label="Description" description="Shown on the card of the prompt.">
          <TextArea placeholder="What does it do?" />
        </Field>
      </Group>
      <Group title="Checkbox and switch with words">
        <div className="grid gap-3">
          <Checkbox
            label="Keep project files on disk"
            description="Preserves all source code and local project folders on disk."
          />
          <Checkbox label="Select all visible" indeterminate />
          <Switch label="Auto-approve" defaultChecked />
        </div>
      </Group>
      <Group title="Radio buttons">
        <RadioGroup
          aria-label="Runtime"
          value={runtime}
          onValueChange={setRuntime}
          options={[
            { value: "local", label: "Local", description: "Runs on your machine." },
            { value: "docker", label: "Docker", description: "Runs in a container." },
            { value: "cloud", label: "Cloud", disabled: true },
          ]}
        />
      </Group>
      <Group title="Tiles">
        <TileChoice
          label="Runtime"
          value={runtime}
          onValueChange={setRuntime}
          options={[
            { value: "local", label: "Local", description: "On your machine" },
            { value: "docker", label: "Docker", description: "In a container" },
          ]}
        />
      </Group>
      <Group title="Colour field">
        <ColorField aria-label="Primary colour" value={color} onChange={setColor} />
      </Group>
    </>
  );
}

/**
 * Splits the badges by how they get their colour: the first row uses variant, which carries a
 * meaning such as approved or blocked, and the second uses hue, which just tells kinds apart.
 */
function Badges() {
  // Two counts are shown, 3 and 240, to compare a one-digit number with a three-digit one.
  return (
    <Group title="Badge">
      <div className="flex flex-wrap gap-1.5">
        <Badge variant="line">Official</Badge>
        <Badge variant="ask">Selected</Badge>
        <Badge variant="ok">Approved</Badge>
        <Badge variant="warn">Partial</Badge>
        <Badge variant="danger">Blocked</Badge>
      </div>
      <div className="mt-2 flex flex-wrap items-center gap-1.5">
        <Badge hue="amber">Rename</Badge>
        <Badge hue="teal">SQL</Badge>
        <Badge hue="violet">GREP</Badge>
        <Badge hue="red">Delete</Badge>
        <Badge hue="slate">LOGS</Badge>
        <Count value={3} />
        <Count value={240} />
        <Avatar initials="SS" />
      </div>
    </Group>
  );
}

/**
 * Shows banners from plain to danger, with a load failure below them. The last two work together:
 * closing the danger banner hides it, and retrying in the load failure brings it back.
 */
function Banners() {
  // True at first, so the danger banner is visible without a click. Only that banner depends on
  // it.
  const [failed, setFailed] = useState(true);
  // When failed is false the expression yields false, which React draws as nothing, so the banner
  // leaves the grid without a gap. The error handed to LoadFailure is built in place and never
  // thrown.
  return (
    <Group title="Banner">
      <div className="grid gap-2">
        <Banner>
          Cloud Sandbox runs previews remotely and gives you a shareable preview link.
        </Banner>
        <Banner variant="warn" action={<Button size="sm">Switch to main</Button>}>
          You are on branch harbour-test.
        </Banner>
        {failed && (
          <Banner variant="danger" onClose={() => setFailed(false)}>
            Could not load provider data: timed out
          </Banner>
        )}
        <LoadFailure
          title="Error loading apps"
          error={new Error("The database is locked.")}
          onRetry={() => setFailed(true)}
        />
      </div>
    </Group>
  );
}

/**
 * Shows one table row in each of three looks: plain, hovered and selected. The rows are fixed
 * markup, so a click changes nothing.
 */
function Findings() {
  // The hovered row is marked with data-pose and the selected one with aria-selected, which JSX
  // turns into true when no value is given. The line numbers are right-aligned with tabular-nums,
  // which gives digits equal width, so 12, 208 and 41 line up by their units.
  return (
    <Table>
      <thead>
        <tr>
          <th>Level</th>
          <th>Issue</th>
          <th className="text-right">Line</th>
        </tr>
      </thead>
      <tbody>
        <tr>
          <td>
            <Badge variant="danger">critical</Badge>
          </td>
          <td>Gauge key in client code</td>
          <td className="text-right tabular-nums">12</td>
        </tr>
        <tr data-pose="hover">
          <td>
            <Badge variant="warn">medium</Badge>
          </td>
          <td>No limit on bookings</td>
          <td className="text-right tabular-nums">208</td>
        </tr>
        <tr aria-selected>
          <td>
            <Badge>low</Badge>
          </td>
          <td>Old cookie name</td>
          <td className="text-right tabular-nums">41</td>
        </tr>
      </tbody>
    </Table>
  );
}

/**
 * A small file tree with a folder that opens and closes and files that can be selected. The rows
 * are siblings inside Tree; level alone says how deep a row lies, so a row placed under another
 * must also be given the right level.
 */
function Files() {
  // Drives three things at once: the expanded prop of "src", its folder icon, and whether the rows
  // below it exist at all.
  const [isOpen, setOpen] = useState(true);
  // Kept here and not in the rows, because closing "src" removes the rows. Select gauge.ts, close
  // the folder and open it again, and gauge.ts is still selected.
  const [file, setFile] = useState("TideTable.tsx");
  // "pages" always gets expanded as false, as it has no children to show. For gauge.ts the
  // trailing expression gives false, so only TideTable.tsx gets the dot for uncommitted changes.
  return (
    <Tree aria-label="Files">
      <TreeRow
        level={0}
        expanded={isOpen}
        icon={isOpen ? <FolderOpen /> : <Folder />}
        onClick={() => setOpen(!isOpen)}
      >
        src
      </TreeRow>
      {isOpen && (
        <>
          <TreeRow
            level={1}
            expanded={false}
            icon={<Folder />}
            data-pose="hover"
            onClick={() => setFile("")}
          >
            pages
          </TreeRow>
          {["TideTable.tsx", "gauge.ts"].map((name) => (
            <TreeRow
              key={name}
              level={1}
              icon={<FileCodeCorner />}
              selected={name === file}
              onClick={() => setFile(name)}
              trailing={
                name === "TideTable.tsx" && <Dot variant="warn" label="Uncommitted changes" />
              }
            >
              {name}
            </TreeRow>
          ))}
        </>
      )}
    </Tree>
  );
}

/**
 * Builds cards out of smaller kit parts the way a chat would show tool calls: one still writing,
 * one plain, one that failed, and a sunken one for quoted text.
 */
function ToolCards() {
  // min-w-0 on the middle part matters: a flex item does not shrink below its content by default,
  // so without it a long title would push the status and chevron out instead of being cut by
  // truncate. The chevrons are fixed as closed, and the cards have no click handler.
  return (
    <Group title="Card">
      <div className="grid gap-2">
        <Card stripe="accent" className="flex h-tall items-center gap-2 px-2">
          <Tile>
            <FileCodeCorner />
          </Tile>
          <div className="min-w-0 flex-1">
            <div className="leading-box font-medium">gauge.ts</div>
            <div className="text-micro text-3">src/lib/gauge.ts</div>
          </div>
          <Status variant="busy">Writing...</Status>
          <Chevron open={false} />
        </Card>
        <Card className="flex h-tall items-center gap-2 px-2">
          <Tile hue="teal">
            <Database />
          </Tile>
          <Badge hue="teal">SQL</Badge>
          <span className="min-w-0 flex-1 truncate font-medium">Add the tides table</span>
          <Chevron open={false} />
        </Card>
        <Card stripe="danger" className="flex h-tall items-center gap-2 px-2">
          <Tile hue="violet">
            <Search />
          </Tile>
          <Badge hue="violet">GREP</Badge>
          <span className="min-w-0 flex-1 truncate font-medium">"highWater"</span>
          <Status variant="danger">Did not finish</Status>
          <Chevron open={false} />
        </Card>
        <Card variant="sunken" className="flex items-center gap-2 px-3 py-2">
          <History className="text-2" />
          Sunken: quoted from elsewhere
        </Card>
      </div>
    </Group>
  );
}
