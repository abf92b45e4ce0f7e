/*
 * Lists what a proposal contains, in sections for risks, SQL, packages, server functions and other
 * files. `ProposalDetails` prepares the lists, and the generic `Section` renders each through the
 * row component it is given, or nothing for an empty list. Texts pass through `revealAll` before
 * they reach the rows, except the SQL, which `SqlRow` treats itself.
 */
import {
  CircleAlert,
  Database,
  FileInput,
  FilePen,
  FileX,
  Package,
  TriangleAlert,
} from "lucide-react";
import { type ReactNode, useState } from "react";
import type { CodeProposal } from "#bridge/contracts/proposal.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { CodeText } from "#ui/kit/code-text.tsx";
import { npmPackagePageUrl } from "#ui/shared/npm-packages.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { placeName } from "#ui/shared/versions/data-return-notes.tsx";
import { useSqlWarnings } from "#ui/shared/use-sql-warnings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { revealAll, revealHidden } from "#ui/shared/user-input/consent-preview.ts";

export function ProposalDetails({ proposal }: { proposal: CodeProposal }) {
  const { t } = useTranslator("chat");
  // Taken from the proposal as it came, since `SqlRow` has to check the SQL itself for warnings
  // and not the text made for display.
  const { sqlQueries } = proposal;
  const { securityRisks, packagesAdded, filesChanged } = revealAll(proposal);
  // The two filters are opposites, so a file stands in exactly one of the sections.
  const serverFunctions = filesChanged.filter((file) => file.isServerFunction);
  const files = filesChanged.filter((file) => !file.isServerFunction);
  // Sections without items render nothing, so without any changes the box has no children and
  // `empty:hidden` takes away its border and padding too.
  return (
    <div className="flex max-h-[min(100vh-300px,35vh)] flex-col gap-3 overflow-y-auto rounded-2 border border-accent-line bg-paper p-2 text-small icon-14 empty:hidden">
      <Section title={t("securityRisks")} items={securityRisks} Row={RiskRow} />
      <Section title={t("sqlQueries")} items={sqlQueries} Row={SqlRow} />
      <Section
        title={t("packagesAdded")}
        items={packagesAdded.map((spec) => ({ spec }))}
        Row={PackageRow}
      />
      <Section title={t("serverFunctionsChanged")} items={serverFunctions} Row={FileRow} />
      <Section title={t("filesChanged")} items={files} Row={FileRow} />
    </div>
  );
}

/**
 * `Row` gets an item's fields as its props. That is why items must be objects and the package
 * names are wrapped as `{ spec }`.
 */
interface SectionProps<Item> {
  title: string;
  items: readonly Item[];
  Row: (item: Item) => ReactNode;
}

/**
 * Rows are keyed by position, as items have no ID of their own. What a row remembers, such as
 * whether its SQL is open, belongs to the position and not to the item.
 */
function Section<Item extends object>({ title, items, Row }: SectionProps<Item>) {
  if (items.length === 0) return null;
  return (
    <section>
      <h2 className="mb-1 font-medium text-3">{title}</h2>
      <ul className="flex flex-col gap-1">
        {items.map((item, index) => (
          <Row key={index} {...item} />
        ))}
      </ul>
    </section>
  );
}

/**
 * Any type other than "warning" gets the icon for danger, so an unfamiliar one looks graver, not
 * milder.
 */
function RiskRow({ type, title, description }: CodeProposal["securityRisks"][number]) {
  return (
    <li className="flex gap-2">
      {type === "warning" ? (
        <TriangleAlert className="mt-px text-warn" />
      ) : (
        <CircleAlert className="mt-px text-danger" />
      )}
      <span>
        <b className="font-semibold">{title}:</b> {description}
      </span>
    </li>
  );
}

/** A warning longer than a narrow composer wraps, so that it can be read. */
const wrapped = "h-auto whitespace-normal";

/**
 * One query with its warnings. The warnings stand inside the button, so they stay in view when the
 * SQL is folded away.
 */
function SqlRow({ content, description }: CodeProposal["sqlQueries"][number]) {
  const { t } = useTranslator("chat");
  // Open at first, so that the SQL is seen without a click before the user decides.
  const [isOpen, setOpen] = useState(true);
  // The check gets the SQL as proposed, only trimmed; `revealHidden` is applied further down, just
  // for display. A changed text could lead to other warnings than the statement that is meant.
  const { changesSchema, deletesData, lastingAt } = useSqlWarnings(content.trim());
  return (
    <li className="overflow-clip rounded-2 border">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex min-h-control w-full items-center gap-2 px-2 py-1 text-left -outline-offset-2 hover:bg-hover"
        onClick={() => setOpen(!isOpen)}
      >
        <Database className="text-2" />
        <span className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2 gap-y-1">
          {revealHidden(description || t("sqlQuery"))}
          {changesSchema && (
            <Badge variant="warn" className={wrapped}>
              <TriangleAlert />
              {t("changesDatabaseSchema")}
            </Badge>
          )}
          {deletesData && (
            <Badge variant="danger" className={wrapped}>
              <TriangleAlert />
              {t("destructiveDataChange")}
            </Badge>
          )}
          {lastingAt && (
            <span className="w-full text-warn">
              {t("dataReturn.runsWithoutUndo", { place: placeName(lastingAt, t) })}
            </span>
          )}
        </span>
        <Chevron open={isOpen} />
      </button>
      {isOpen && (
        <pre className="max-h-[200px] overflow-auto border-t bg-sunken px-2.5 py-2 text-code">
          <CodeText code={revealHidden(content.trim())} language="sql" />
        </pre>
      )}
    </li>
  );
}

/**
 * The page that opens is worked out from the same text that the row shows.
 */
function PackageRow({ spec }: { spec: string }) {
  return (
    <li className="flex items-center gap-2">
      <Package className="text-2" />
      <button
        type="button"
        className="text-left wrap-anywhere text-accent hover:underline"
        onClick={() => openExternalUrl(npmPackagePageUrl(spec))}
      >
        {spec}
      </button>
    </li>
  );
}

/**
 * Looked up by a file's `type`, so a new type of change needs an entry here.
 */
const fileIcons = {
  write: <FilePen className="text-2" />,
  rename: <FileInput className="text-2" />,
  delete: <FileX className="text-danger" />,
};

/**
 * Shows the short name; the full path appears as a tooltip, which tells apart files of the same
 * name.
 */
function FileRow({ name, path, summary, type }: CodeProposal["filesChanged"][number]) {
  return (
    <li className="flex gap-2">
      <span className="mt-0.5">{fileIcons[type]}</span>
      <span className="min-w-0 text-3 wrap-anywhere">
        <span title={path} className="font-medium text-1">
          {name}
        </span>{" "}
        - {summary}
      </span>
    </li>
  );
}
