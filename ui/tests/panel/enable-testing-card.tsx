/*
 * The card that asks the user to turn on testing for an app and says first what the tests could do
 * to its data. The caller passes the kind of protection, which selects both the note and the tone
 * of the banner. The button then sends the change through the shared mutation, and this card keeps
 * no state of its own.
 */
import { FlaskConical } from "lucide-react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { useSetTestingEnabled } from "./use-test-actions.ts";

/**
 * Shared by the two notes below that append it; the one for an unisolated database words its
 * advice itself.
 */
const backupAdvice =
  "We strongly recommend enabling data backups before running tests, in case they do something unintended.";

/**
 * The keys also form the exported type, so a new kind of protection starts with its note here.
 */
const dataNotes = {
  "neon-branch":
    "Tests run against a temporary copy of your Neon database, so your real data isn't touched.",
  "supabase-test-user": `Tests run as an isolated test user under Row-Level Security, but RLS may not cover every table. ${backupAdvice}`,
  "unisolated-database":
    "Morvint Studio can't isolate this database in the current setup. These tests can create, update, or delete current data, so we strongly recommend enabling data backups before running them.",
  "unknown-backend": `These tests can create, update, or delete real data, and Morvint Studio can't isolate a custom or non-database backend. ${backupAdvice}`,
};

/** What an app's tests would do to its data. */
export type DataProtection = keyof typeof dataNotes;

/**
 * Just "neon-branch" gets the neutral banner. "supabase-test-user" still warns, because its rules
 * may leave tables uncovered.
 */
export function EnableTestingCard(props: { appId: number; protection: DataProtection }) {
  // While the change is pending the button shows as busy.
  const testing = useSetTestingEnabled(props.appId);
  return (
    <div className="m-auto flex max-w-lg flex-col items-center gap-4 p-4">
      <EmptyState icon={<FlaskConical />} title="Enable testing for this app" className="p-0">
        Let Morvint Studio write and run end-to-end tests that drive your app like a real user.
        Tests are a starting point you can review, edit, and re-run.
      </EmptyState>
      <Banner variant={props.protection === "neon-branch" ? "info" : "warn"}>
        {dataNotes[props.protection]}
      </Banner>
      <Button variant="ink" busy={testing.isPending} onClick={() => testing.mutate(true)}>
        Enable testing for this app
      </Button>
    </div>
  );
}
