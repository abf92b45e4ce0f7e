/*
 * Builds a settings window out of the kit's own controls, filled with sample texts. The screen
 * hands its sidebar and its page to the window frame, while the rows of the page come from a
 * component of their own. All state lives in these two components, so choices last only while they
 * are mounted. Rows that are a plain select are generated from a table; the others are written out
 * by hand around them.
 */
import {
  Activity,
  ArrowLeft,
  Brain,
  FlaskConical,
  FolderOpen,
  Globe,
  Image,
  KeyRound,
  Link,
  Plug,
  ShieldCheck,
  SlidersHorizontal,
  TriangleAlert,
  Workflow,
  Wrench,
} from "lucide-react";
import { useState } from "react";
import { Badge } from "../badge.tsx";
import { Button } from "../button.tsx";
import { Choice } from "../choice.tsx";
import { NavRow } from "../nav-row.tsx";
import { Page, PageHeader, PageSection } from "../page.tsx";
import { SearchField } from "../search-field.tsx";
import { Select } from "../select.tsx";
import { SettingRow } from "../setting-row.tsx";
import { Status } from "../status.tsx";
import { Switch } from "../switch.tsx";
import { BackRow, WindowFrame } from "./window-frame.tsx";

/**
 * A name is at once the row's text, its React key and the value that marks it as active, so names
 * must be unique. "General" and "Danger Zone" are also compared or set as literals further down
 * and must be renamed together with their entries here.
 */
const sections = [
  { name: "General", icon: <SlidersHorizontal /> },
  { name: "Workflow", icon: <Workflow /> },
  { name: "AI", icon: <Brain /> },
  { name: "Media Generation", icon: <Image /> },
  { name: "Model Providers", icon: <KeyRound /> },
  { name: "Plugins", icon: <Plug /> },
  { name: "Integrations", icon: <Link /> },
  { name: "Agent Permissions", icon: <ShieldCheck /> },
  { name: "Telemetry", icon: <Activity /> },
  { name: "Advanced", icon: <Wrench /> },
  { name: "Web Automation", icon: <Globe /> },
  { name: "Experiments", icon: <FlaskConical /> },
  { name: "Danger Zone", icon: <TriangleAlert /> },
];

/**
 * Two different sections meet here: the literal "Settings" given to the frame marks the row in its
 * lower navigation, while the state marks a row in the list above it.
 */
export function SettingsScreen() {
  const [search, setSearch] = useState("");
  // Starts as the name of the first entry, so one row is active from the first render. Clicking
  // "Plugins" stores that name, and the comparison in the list then moves the mark there.
  const [section, setSection] = useState("General");
  return (
    <WindowFrame
      section="Settings"
      sidebar={
        <>
          <BackRow label="Back to projects">Settings</BackRow>
          <SearchField
            placeholder="Search settings..."
            value={search}
            onValueChange={setSearch}
            className="mb-2"
          />
          {sections.map(({ name, icon }) => (
            <NavRow
              key={name}
              icon={icon}
              active={name === section}
              danger={name === "Danger Zone"}
              onClick={() => setSection(name)}
            >
              {name}
            </NavRow>
          ))}
        </>
      }
    >
      <Page>
        <PageHeader
          back={
            <Button variant="ghost" size="sm">
              <ArrowLeft />
              Go Back
            </Button>
          }
          eyebrow="System"
          title="Settings"
          description="Manage your preferences, providers, and integrations."
        />
        <PageSection
          title="General"
          description="Appearance, language, and how Morvint Studio runs on your machine."
        >
          <GeneralSettings />
        </PageSection>
      </Page>
    </WindowFrame>
  );
}

/**
 * Order counts twice. The first of the values is shown until the user picks another, so the
 * language starts as "English" and the zoom as "100%". The first two entries are placed above the
 * update switch and the rest below it. An id must be unique, as it serves as React key, as element
 * id and as the key under which the choice is kept.
 */
const selects = [
  {
    id: "language",
    label: "Language",
    description: "Choose your preferred display language.",
    values: ["English", "中文", "Español"],
  },
  {
    id: "zoom",
    label: "Zoom level",
    description: "Adjusts the zoom level to make content easier to read.",
    values: ["100%", "110%", "125%", "150%"],
  },
  {
    id: "channel",
    label: "Release channel",
    description: "Controls which update channel the app uses.",
    values: ["Stable", "Beta"],
  },
  {
    id: "runtime",
    label: "Runtime Mode",
    description: "Select the runtime to use for running the app.",
    values: ["Local (default)", "Docker", "Cloud Sandbox"],
  },
];

/**
 * Theme and Node.js runtime have a state each, the generated selects share one record, and the
 * update switch keeps its own state, since it gets only a default.
 */
function GeneralSettings() {
  const [theme, setTheme] = useState("system");
  // Must equal the value of one of the options, not its label: "managed", not "Managed". The same
  // holds for the theme.
  const [node, setNode] = useState("managed");
  // Holds only what the user has changed, by the id of the select. After picking "125%" it is {
  // zoom: "125%" }, and the language, having no entry, still falls back to its first value.
  const [chosen, setChosen] = useState<Record<string, string>>({});
  // Each change copies the record before setting its own key, so choices in other selects survive.
  // The label points to the select by its id, and the description is referred to by a derived one,
  // as "zoom-description" for "zoom". An entry with an empty list of values would give null, which
  // means nothing is chosen.
  const rows = selects.map(({ id, label, description, values }) => (
    <SettingRow key={id} htmlFor={id} label={label} description={description}>
      <Select
        id={id}
        aria-describedby={`${id}-description`}
        value={chosen[id] ?? values[0] ?? null}
        onValueChange={(value) => setChosen({ ...chosen, [id]: value })}
        options={values.map((value) => ({ value, label: value }))}
      />
    </SettingRow>
  ));
  // The generated rows are cut at index 2: language and zoom come first, then the update switch,
  // then channel and runtime. An entry inserted at the start of the table would therefore push the
  // zoom row below the switch.
  return (
    <>
      <SettingRow label="Theme">
        <Choice
          aria-label="Theme"
          value={theme}
          onValueChange={setTheme}
          options={[
            { value: "system", label: "System" },
            { value: "light", label: "Light" },
            { value: "dark", label: "Dark" },
          ]}
        />
      </SettingRow>
      {rows.slice(0, 2)}
      <SettingRow
        htmlFor="auto-update"
        label="Check for updates"
        description="Looks for new versions and notes them in the log. Nothing is installed by itself."
      >
        <Switch id="auto-update" defaultChecked />
      </SettingRow>
      {rows.slice(2)}
      <SettingRow
        tall
        label="Node.js Runtime"
        description={
          <>
            <span className="text-3">Active:</span> Node 24.4.1 - Morvint Studio-managed
            <br />
            <span className="text-3">Managed runtime: Node 24.4.1</span>
          </>
        }
      >
        <Choice
          aria-label="Node.js Runtime"
          value={node}
          onValueChange={setNode}
          options={[
            { value: "system", label: "System" },
            { value: "managed", label: "Managed" },
          ]}
        />
        <div className="flex flex-wrap gap-2">
          <Button>Reinstall managed Node.js</Button>
          <Button>Remove managed Node.js</Button>
        </div>
      </SettingRow>
      <SettingRow
        label="Node.js Path Configuration"
        description={<Status variant="ok">Node.js is properly configured and ready to use.</Status>}
      >
        <Button>Browse for Node.js</Button>
      </SettingRow>
      <SettingRow
        tall
        label="Customize Apps Folder"
        description={
          <>
            This is the top-level folder that Morvint Studio will store new applications in.
            <div className="mt-1">
              <span className="text-3">Custom Folder:</span>{" "}
              <code className="text-1">/home/ines/morvint-apps</code>
            </div>
          </>
        }
      >
        <div className="flex gap-2">
          <Button variant="ghost">Reset to Default</Button>
          <Button>
            <FolderOpen />
            Select A Folder
          </Button>
        </div>
      </SettingRow>
      <SettingRow label="App Version">
        <Badge className="font-mono">1.4.0</Badge>
      </SettingRow>
    </>
  );
}
