/*
 * Writes the part of the system prompt about the app's database: a guide for Supabase or Neon with
 * its tables, or a text on how to get a database. What the cloud services answer is kept in memory
 * by name, so a prompt can still be built from the last answer when a service fails. Estimates
 * also use these answers to avoid asking again within a minute.
 */
import {
  type ChatMode,
  isSupabaseConnected,
  type UserSettings,
} from "#bridge/shared/settings-record.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { detectAppFramework, getNextMajorVersion } from "#host/apps/framework.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import {
  type NeonBranch,
  neonBranchOf,
  type SupabaseProject,
  supabaseProjectOf,
} from "#host/cloud/app-links.ts";
import { signInPage } from "#host/cloud/oauth-relay.ts";
import { getNeonAuthEmailPasswordConfig } from "#host/cloud/neon/auth.ts";
import { usesForeignDatabase } from "#host/cloud/neon/env-vars.ts";
import { getNeonContext, neonDbClientTemplate } from "#host/cloud/neon/prompt-context.ts";
import {
  buildSupabaseClientFileContent,
  getSupabaseContext,
} from "#host/cloud/supabase/prompt-context.ts";
import { createLogger } from "#host/base/logging.ts";
import { isAwayFromDevelopment } from "#host/cloud/sql-place.ts";
import { waitForService } from "#host/cloud/wait-for-service.ts";
import { isBuildingMode } from "../records/chat-mode.ts";
import { composeNeonPrompt } from "./neon-prompt.ts";
import { joinSections, promptText } from "./text.ts";

const logger = createLogger("database_prompt");

interface DatabasePromptRequest {
  app: AppRecord;
  chatMode: ChatMode;
  settings: Pick<UserSettings, "supabase" | "neon">;
  isSecurityReview?: boolean;
  /** Only its length counts. */
  isEstimate?: boolean;
}

/** Teaches the app's database, or how to ask for one. A review and a chat project need neither. */
export async function buildDatabasePrompt(request: DatabasePromptRequest): Promise<string> {
  const { app, chatMode, settings, isSecurityReview } = request;
  const builds = isBuildingMode(chatMode);
  // Outside a building mode, and in a security review, the guide is preceded by the text that
  // permits only reading.
  const teach = async (guide: Promise<string>) =>
    joinSections((!builds || isSecurityReview) && promptText("database/only-read"), await guide);
  const supabase = supabaseProjectOf(app);
  // Also while the user is signed out: the app has its database all the same.
  if (supabase) return teach(buildSupabasePrompt(supabase, request));
  // Supabase is checked first, so an app linked to both is taught Supabase only.
  if (app.neonProjectId) return teach(buildNeonPromptForApp(request));
  // Stands after the database branches: a review or chat project that has a database still gets
  // its guide, and only one without gets nothing.
  if (app.type === "chat" || isSecurityReview) return "";
  return joinSections(
    promptText("database/none"),
    canConnectDatabase(settings)
      ? promptText("database/add-integration", { builds })
      : promptText("database/no-integration"),
  );
}

/** To an account that is signed in, or with the service through which the user signs in to one. */
const canConnectDatabase = (settings: DatabasePromptRequest["settings"]) =>
  isSupabaseConnected(settings) ||
  settings.neon?.accessToken !== undefined ||
  signInPage("neon") !== null;

async function buildSupabasePrompt(
  project: SupabaseProject,
  request: DatabasePromptRequest,
): Promise<string> {
  const id = project.supabaseProjectId;
  // The two questions run side by side and fail separately, so the tables can be listed even if
  // the client file is unknown. The names hold the project id, so apps on one project share the
  // answers.
  const [clientFile, context] = await Promise.all([
    askService(`client of ${id}`, request, () => buildSupabaseClientFileContent(project)),
    askService(`schema of ${id}`, request, () => getSupabaseContext(project)),
  ]);
  // Stands in the client file's place as a code comment, so the guide remains readable without the
  // address.
  const unknown = "// Supabase can't be reached now, so its address is not known here.";
  const text = promptText("database/supabase", { CLIENT_FILE: clientFile.text?.trim() ?? unknown });
  return joinSections(text, describeTables("Supabase", context));
}

const unreachable = (service: string) =>
  `${service} can't be reached now, so the app's tables are not listed here, and no SQL can run. What has nothing to do with the database goes on as usual; for the rest, tell the user.`;

const outdated = (service: string) =>
  `${service} can't be reached now, so the tables above are those of an earlier prompt. Where SQL has changed them since, go by that and by the app's code.`;

/**
 * Old tables are still listed, followed by the warning, which speaks of "the tables above". With
 * no text at all, the service is described as unreachable.
 */
const describeTables = (service: string, { text, isOld }: ServiceAnswer) =>
  text ? joinSections(text, isOld && outdated(service)) : unreachable(service);

/** So long an estimate, which is made while the user types, goes without a new answer. */
const estimateMs = 60_000;

interface ServiceAnswer {
  /**
   * Time of the last question, not of the last answer, in the milliseconds of performance.now().
   */
  askedAt: number;
  /** Of the last time when there was one. */
  text?: string;
  /**
   * Set only on the copy returned after a failure, never on the stored entry.
   */
  isOld?: boolean;
}

/**
 * Lives as long as the process; entries are replaced in content but not removed.
 */
const answers = new Map<string, ServiceAnswer>();

async function askService(
  name: string,
  { app, isEstimate }: DatabasePromptRequest,
  ask: () => Promise<string>,
): Promise<ServiceAnswer> {
  // With -Infinity the first estimate is never recent: the difference is Infinity, which is not
  // below 60000, so it asks.
  const answer = answers.get(name) ?? { askedAt: -Infinity };
  // The stored object is the one changed below, so callers with the same name see its new time and
  // text at once.
  answers.set(name, answer);
  // Real prompts ask each time. An estimate 20 seconds after the last question takes what is
  // there, even if that is no text yet.
  if (isEstimate && performance.now() - answer.askedAt < estimateMs) return answer;
  // Set before the wait, so estimates made meanwhile, or soon after a failure, don't ask again.
  answer.askedAt = performance.now();
  try {
    // Most prompts say nothing of the database.
    answer.text = await waitForService(app.neonProjectId ? "neon" : "supabase", ask());
  } catch (error) {
    logger.warn(`A prompt goes on without the ${name}:`, error);
    // A failure doesn't stop the prompt. The copy keeps the mark off the stored entry, so a later
    // success isn't called old.
    return { ...answer, isOld: true };
  }
  return answer;
}

const awayFromDevelopment =
  'The active branch is not the development branch now, and may be production: your SQL changes its data at once, and no undo takes that back. For examples and tests, ask the user to choose the development branch under "Configure" first.';

const onForeignDatabase =
  "By `DATABASE_URL` in `.env.local`, the user has led the app to a database that is not Neon's. Your SQL does not reach that one: change its schema as the app's own code does, or ask whether the app is to return to Neon.";

/**
 * Serves as a stored yes, because answers hold text only; an empty string is the no.
 */
const confirmed = "with confirmed addresses";
const readSignIn = async (branch: NeonBranch) =>
  (await getNeonAuthEmailPasswordConfig(branch)).require_email_verification ? confirmed : "";

/** An undo may still be taking some of the tables back. */
async function readTables(appId: number, branch: NeonBranch): Promise<string> {
  // The claim is taken for an empty operation, since only the wait for its turn is wanted. It is
  // over before the tables are fetched, so the slow request doesn't hold the claim.
  const resources = [readResourceClaim("database")];
  await appOperationCoordinator.run({ appId, operation: "read-tables", resources }, () => {});
  return getNeonContext(branch);
}

async function buildNeonPromptForApp(request: DatabasePromptRequest): Promise<string> {
  const { app, chatMode } = request;
  // The app may have been moved since the turn began.
  const folder = folderOfApp(app.id);
  // Without a branch nothing is asked, and the prompt has no section on tables, not even the one
  // on an unreachable service.
  const branch = neonBranchOf(app);
  const isLocalAgentMode = chatMode === "local-agent";
  // None of the four needs another's result, so the prompt waits only for the slowest.
  const [framework, nextjsMajorVersion, signIn, context] = await Promise.all([
    detectAppFramework(folder),
    getNextMajorVersion(folder),
    branch && askService(`sign-in of ${branch.branchId}`, request, () => readSignIn(branch)),
    branch && askService(`tables of ${branch.branchId}`, request, () => readTables(app.id, branch)),
  ]);
  // Confirmation of addresses counts as on only after a clear yes; with no answer, now or earlier,
  // it counts as off.
  const prompt = composeNeonPrompt({
    clientTemplate: neonDbClientTemplate(framework),
    framework,
    nextjsMajorVersion,
    emailVerificationEnabled: signIn?.text === confirmed,
    isLocalAgentMode,
  });
  // The warnings come last and separately, so both can appear: one for a branch other than
  // development, one for a database that isn't Neon's.
  return joinSections(
    prompt,
    context && describeTables("Neon", context),
    isAwayFromDevelopment(app) && awayFromDevelopment,
    (await usesForeignDatabase(folder)) && onForeignDatabase,
  );
}
