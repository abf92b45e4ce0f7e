import { createHash } from "node:crypto";
import { desc, eq, sql } from "drizzle-orm";
import { db, tessorinTaskRecipes as recipes } from "#host/core/database/index.ts";
import {
  extractRecipeVariables,
  fieldsOfVariables,
  parameterizeRecipeSteps,
  readRecipeSteps,
  type RecipeStep,
} from "./steps.ts";

const mostListed = 20;

/** A browser task that once succeeded. */
export interface TaskRecipe {
  instruction: string;
  domain: string;
  steps: RecipeStep[];
}

export interface RecipeSummary {
  fingerprint: string;
  instruction: string;
  successCount: number;
  failureCount: number;
  lastUsedAt: Date | null;
  variables: string[];
  /** By variables, the names of the fields that take them. */
  fields: Record<string, string>;
}

const normalize = (text: string) => text.trim().toLowerCase();

export function recipeFingerprint(instruction: string, domain: string): string {
  const key = `${normalize(instruction).replaceAll(/\s+/g, " ")}|${normalize(domain)}`;
  return createHash("sha256").update(key).digest("hex").slice(0, 32);
}

export function getRecipeByFingerprint(fingerprint: string): TaskRecipe | undefined {
  const row = db.select().from(recipes).where(eq(recipes.fingerprint, fingerprint)).get();
  return row && { ...row, steps: readRecipeSteps(row.steps) };
}

/** The most successful first, then the most recently used. */
export function listRecipesForDomain(domain: string): RecipeSummary[] {
  return db
    .select()
    .from(recipes)
    .where(eq(sql`lower(trim(${recipes.domain}))`, normalize(domain)))
    .orderBy(desc(recipes.successCount), desc(recipes.lastUsedAt))
    .limit(mostListed)
    .all()
    .map(({ fingerprint, instruction, successCount, failureCount, lastUsedAt, ...row }) => {
      const steps = readRecipeSteps(row.steps);
      return {
        fingerprint,
        instruction,
        successCount,
        failureCount,
        lastUsedAt,
        variables: extractRecipeVariables(steps),
        fields: fieldsOfVariables(steps),
      };
    });
}

const opensPage = new Set(["go_to_url", "open_tab", "search_google"]);

/**
 * Returns the fingerprint, if that makes a recipe: one that began in the middle would lead to no page, or to another.
 * A page that is read again tells a replay nothing more.
 */
export function saveFinishedTask(task: TaskRecipe): string | undefined {
  const isReading = (step?: RecipeStep) => !step || step.tool === "read_page";
  const steps = task.steps.filter(
    (step, place) => !isReading(step) || !isReading(task.steps[place - 1]),
  );
  return task.instruction && opensPage.has(steps[0]?.tool ?? "")
    ? saveTaskRecipe({ ...task, steps })
    : undefined;
}

/** Replaces the steps of an earlier recipe for the same task. Returns the fingerprint. */
export function saveTaskRecipe({ instruction, domain, steps }: TaskRecipe): string {
  const fingerprint = recipeFingerprint(instruction, domain);
  const now = new Date();
  const learned = {
    steps: parameterizeRecipeSteps(steps),
    successCount: 1,
    failureCount: 0,
    lastUsedAt: now,
  };
  db.insert(recipes)
    .values({ fingerprint, domain, instruction, ...learned })
    .onConflictDoUpdate({ target: recipes.fingerprint, set: { ...learned, updatedAt: now } })
    .run();
  return fingerprint;
}

export function recordRecipeOutcome(fingerprint: string, succeeded: boolean): void {
  const count = succeeded ? "successCount" : "failureCount";
  const now = new Date();
  db.update(recipes)
    .set({ [count]: sql`${recipes[count]} + 1`, lastUsedAt: now, updatedAt: now })
    .where(eq(recipes.fingerprint, fingerprint))
    .run();
}
