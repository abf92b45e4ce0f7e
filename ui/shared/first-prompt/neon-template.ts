import { defaultAppPort } from "#bridge/shared/default-app-port.ts";
import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";

// Not translated: the host says it so.
const alreadyLinked = "This app already has a Neon project linked. Disconnect it first.";

/**
 * Gives a new app of a database template its project, and the variables that the template reads
 * besides those that linking the project writes.
 */
export async function createNeonProjectForTemplate({
  appId,
  appName,
}: {
  appId: number;
  appName: string;
}): Promise<void> {
  await linkNewProject(appId, appName);
  const variables = {
    PAYLOAD_SECRET: crypto.randomUUID(),
    NEXT_PUBLIC_SERVER_URL: `http://localhost:${defaultAppPort(appId)}`,
    GMAIL_USER: "example@gmail.com",
    // Not translated: it goes into the app's file.
    GOOGLE_APP_PASSWORD: "Generate an app password in your Google account",
  };
  await ipcClient.misc.changeAppEnvVars({
    appId,
    changes: Object.entries(variables).map(([key, value]) => ({ to: { key, value } })),
  });
  console.info("App env vars set");
}

async function linkNewProject(appId: number, name: string): Promise<void> {
  console.info("Creating Neon project");
  try {
    const project = await ipcClient.neon.createProject({ name, appId });
    console.info("Neon project created", project.id);
  } catch (error) {
    const isRetry =
      isVelkrinStudioError(error) &&
      error.kind === ErrorKind.Precondition &&
      error.message === alreadyLinked;
    if (!isRetry) throw error;
    console.info("Resuming setup for existing Neon project");
  }
}
