/*
 * Draws the cards for SQL statements and for what was read from a database. ExecuteSqlCard gets
 * its warnings from useSqlWarnings and puts them outside the body, so they don't depend on the
 * card being open. TableSchemaCard and ProjectInfoCard only work out a badge and a title;
 * FetchedCard does the drawing for both.
 */
import { Database, Table2 } from "lucide-react";
import { type ReactNode, use } from "react";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useSqlWarnings } from "#ui/shared/use-sql-warnings.ts";
import { placeName } from "#ui/shared/versions/data-return-notes.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardLines, ToolCardOutput, ToolCardTitle } from "./frame/card-texts.tsx";
import {
  didNotFinish,
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
  ToolCardStatus,
} from "./frame/tool-card.tsx";
import { RequestIdContext } from "./request-id.ts";
import { useFold } from "./frame/use-fold.ts";

export function ExecuteSqlCard({ properties: { description }, content, state }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  // Half a statement counts as dangerous, so the warnings would come and go while it streams.
  const sql = state === "pending" ? "" : content.trim();
  // React needs the same hooks in each render, so a streaming statement is held back through the
  // argument and not by skipping the call.
  const { changesSchema, deletesData, lastingAt } = useSqlWarnings(sql, use(RequestIdContext));
  // The three warnings are independent of each other. Dropping a table in a production database,
  // for instance, shows all of them: the schema changes, data is lost, and undo can't bring it
  // back.
  return (
    <ToolCard accentColor="teal" state={state} fold={fold}>
      <ToolCardHeader
        icon={<Database />}
        end={<ToolCardStatus pending={t("transcript.cards.executing")} aborted={didNotFinish} />}
      >
        <ToolCardBadge>SQL</ToolCardBadge>
        <ToolCardTitle>{description}</ToolCardTitle>
      </ToolCardHeader>
      <ToolCardLines>
        {changesSchema && <Status variant="warn">{t("changesDatabaseSchema")}</Status>}
        {deletesData && (
          <Status variant="warn" className="text-danger">
            {t("destructiveDataChange")}
          </Status>
        )}
        {lastingAt && (
          <Status variant="warn">
            {t("dataReturn.runsWithoutUndo", { place: placeName(lastingAt, t) })}
          </Status>
        )}
      </ToolCardLines>
      <ToolCardBody>
        <CodeBlock language="sql" code={content} />
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * Unlike the other cards here it passes no fold, and its pending label is empty.
 */
export function DatabaseSchemaCard({ content, state }: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <ToolCard accentColor="teal" state={state}>
      <ToolCardHeader icon={<Database />} end={<ToolCardStatus pending="" />}>
        <ToolCardBadge>{t("transcript.cards.databaseSchema")}</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardOutput>{content}</ToolCardOutput>
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * The provider comes from the code that renders the card, not from the attributes of the tag.
 */
type ProviderCardInput = CardInput & { provider?: string };

export function TableSchemaCard({ provider, ...input }: ProviderCardInput) {
  const { t } = useTranslator("home");
  const { table, provider: named = "" } = input.properties;
  // With a table, its name becomes the title and the badge stays general. Without one the badge
  // names the provider: the prop comes first, then the attribute, and an empty text if both are
  // missing.
  const badge = table
    ? t("integrations.db.tableSchema")
    : t("integrations.db.tableSchemaProvider", { provider: provider ?? named });
  return <FetchedCard {...input} icon={<Table2 />} badge={badge} title={table} />;
}

export function ProjectInfoCard({ provider = "", ...input }: ProviderCardInput) {
  const { t } = useTranslator("home");
  return (
    <FetchedCard
      {...input}
      icon={<Database />}
      badge={t("integrations.db.projectInfo", { provider })}
    />
  );
}

/**
 * The title is optional: a project has none, nor has a schema that isn't limited to one table.
 */
function FetchedCard({
  icon,
  badge,
  title,
  content,
  state,
}: CardInput & { icon: ReactNode; badge: string; title?: string }) {
  const { t } = useTranslator("home");
  const fold = useFold();
  return (
    <ToolCard accentColor="teal" state={state} fold={fold}>
      <ToolCardHeader
        icon={icon}
        end={
          <ToolCardStatus
            pending={t("integrations.db.fetching")}
            aborted={t("integrations.db.didNotFinish")}
          />
        }
      >
        <ToolCardBadge>{badge}</ToolCardBadge>
        <ToolCardTitle>{title}</ToolCardTitle>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardOutput className="max-h-md">{content}</ToolCardOutput>
      </ToolCardBody>
    </ToolCard>
  );
}
