/*
 * Answers what one SQL text would do: whether it changes the schema or deletes data, and which
 * database place would keep its effect for good.
 */
import { eq } from "drizzle-orm";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { judgeSql } from "#host/cloud/sql/judge-sql.ts";
import { canTakeBack, sqlPlaceOf } from "#host/cloud/sql-place.ts";
import { db, messages } from "#host/core/database/index.ts";

export function registerDescribeSql(): void {
  registerContractHandler(
    proposalContracts.describeSql,
    async (_event, { sql, appId, requestId }) => {
      const { changesSchema, deletesData, effect } = await judgeSql(sql);
      const app = loadApp(appId);
      const place = (requestId && findSqlRun(requestId)) || sqlPlaceOf(app);
      // The result is null for SQL that just reads, for an app without a place, and where the
      // change can be taken back.
      const isLasting = effect !== "reads" && place && !canTakeBack(app, place);
      return { changesSchema, deletesData, lastingAt: isLasting ? place : null };
    },
  );
}

/**
 * Several messages may share a request, so the first one with a stored run decides; without any,
 * the caller falls back to the app's place.
 */
const findSqlRun = (requestId: string) =>
  db
    .select({ sqlRun: messages.sqlRun })
    .from(messages)
    .where(eq(messages.requestId, requestId))
    .all()
    .find(({ sqlRun }) => sqlRun)?.sqlRun;
