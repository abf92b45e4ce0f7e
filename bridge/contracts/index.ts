/*
 * Gathers the contract tables of all areas into a few maps, split by direction: requests, events,
 * one-way sends and streams. In the maps for requests and events the key is the namespace a window
 * uses, and it need not match the channel's own prefix. Tables without a namespace in the typed
 * client go into the two unkeyed maps, so code that needs every channel has to read those as well.
 * Streams bring their own events, which are not repeated in the event maps. A channel may be
 * offered twice only among requests and streams, as `help:chat:start` is through `help` and
 * `helpStream`.
 */
import { agentTaskContracts } from "./agent-task.ts";
import { agentContracts, agentEvents } from "./agent.ts";
import { appBlueprintContracts, appBlueprintEvents } from "./app-blueprint.ts";
import { appCollectionContracts } from "./app-collection.ts";
import { appContracts } from "./app.ts";
import { browserContracts, browserEvents } from "./browser.ts";
import { capacitorContracts } from "./capacitor.ts";
import { chatProjectContracts } from "./chat-project.ts";
import { chatStreamContract } from "./chat-stream.ts";
import { chatContracts } from "./chat.ts";
import { connectionFlowContracts, connectionFlowEvents } from "./connection-flow.ts";
import { contextContracts } from "./context.ts";
import { distributedMachineContracts, distributedMachineEvents } from "./distributed-machine.ts";
import { fileManagerContracts } from "./file-manager.ts";
import { firstPromptSendContracts } from "./first-prompt.ts";
import { gitContracts } from "./git.ts";
import { githubContracts } from "./github.ts";
import { googleDriveContracts } from "./google-drive.ts";
import { helpContracts, helpStreamContract } from "./help.ts";
import { imageGenerationContracts, imageGenerationEvents } from "./image-generation.ts";
import { importContracts } from "./import.ts";
import { languageModelContracts } from "./language-model.ts";
import { mcpContracts } from "./mcp.ts";
import { mediaContracts } from "./media.ts";
import { migrationContracts } from "./migration.ts";
import { miscContracts, miscEvents } from "./misc.ts";
import { missionContracts } from "./mission.ts";
import { morvintContracts, morvintEvents } from "./morvint.ts";
import { neonContracts } from "./neon.ts";
import { officeContracts } from "./office.ts";
import { planContracts, planEvents } from "./plan.ts";
import { plannerContracts } from "./planner.ts";
import { promptContracts } from "./prompt.ts";
import { proposalContracts } from "./proposal.ts";
import { recordingContracts, recordingEvents } from "./recording.ts";
import { securityContracts } from "./security.ts";
import { settingsContracts } from "./settings.ts";
import { skillContracts } from "./skill.ts";
import { supabaseContracts } from "./supabase.ts";
import { symlinkContracts } from "./symlink.ts";
import { systemContracts, systemEvents } from "./system.ts";
import { taskContracts } from "./task.ts";
import { templateContracts } from "./template.ts";
import { terminalContracts } from "./terminal.ts";
import { testsContracts, testsEvents } from "./tests.ts";
import { transcriptionContracts } from "./transcription.ts";
import { upgradeContracts } from "./upgrade.ts";
import { userInputContracts, userInputEvents } from "./user-input.ts";
import { vercelContracts } from "./vercel.ts";
import { versionContracts, versionPreviewEvents } from "./version.ts";
import { visualEditingContracts } from "./visual-editing.ts";
import {
  windowInfrastructureContracts,
  windowInfrastructureEvents,
} from "./window-infrastructure.ts";
import { workerPlanningContracts } from "./worker-planning.ts";
import { workerProposalContracts } from "./worker-proposal.ts";
import { workerContracts } from "./worker.ts";

// Host, bridge script and window all take their channels from here: a table that is missing in this
// file has no handler, passes no bridge and has no client.

/** Request tables by the namespace under which a window calls them. */
export const requestTables = {
  settings: settingsContracts,
  app: appContracts,
  chat: chatContracts,
  task: taskContracts,
  planner: plannerContracts,
  mission: missionContracts,
  skill: skillContracts,
  fileManager: fileManagerContracts,
  worker: workerContracts,
  workerProposal: workerProposalContracts,
  symlink: symlinkContracts,
  googleDrive: googleDriveContracts,
  workerPlanning: workerPlanningContracts,
  agentTask: agentTaskContracts,
  office: officeContracts,
  chatProject: chatProjectContracts,
  agent: agentContracts,
  github: githubContracts,
  git: gitContracts,
  connectionFlow: connectionFlowContracts,
  mcp: mcpContracts,
  vercel: vercelContracts,
  supabase: supabaseContracts,
  neon: neonContracts,
  migration: migrationContracts,
  system: systemContracts,
  version: versionContracts,
  languageModel: languageModelContracts,
  prompt: promptContracts,
  template: templateContracts,
  proposal: proposalContracts,
  import: importContracts,
  help: helpContracts,
  capacitor: capacitorContracts,
  context: contextContracts,
  upgrade: upgradeContracts,
  visualEditing: visualEditingContracts,
  security: securityContracts,
  misc: miscContracts,
  media: mediaContracts,
  appBlueprint: appBlueprintContracts,
  appCollection: appCollectionContracts,
  terminal: terminalContracts,
  tests: testsContracts,
  recording: recordingContracts,
  userInput: userInputContracts,
  windowInfrastructure: windowInfrastructureContracts,
  distributedMachine: distributedMachineContracts,
  imageGeneration: imageGenerationContracts,
  morvint: morvintContracts,
  browser: browserContracts,
};

/** Event tables by the namespace under which a window listens to them. */
export const eventTables = {
  agent: agentEvents,
  connectionFlow: connectionFlowEvents,
  system: systemEvents,
  misc: miscEvents,
  appBlueprint: appBlueprintEvents,
  tests: testsEvents,
  recording: recordingEvents,
  userInput: userInputEvents,
  windowInfrastructure: windowInfrastructureEvents,
  distributedMachine: distributedMachineEvents,
  imageGeneration: imageGenerationEvents,
  morvint: morvintEvents,
  browser: browserEvents,
};

/** One-way messages of a window, by namespace. */
export const sendTables = { firstPrompt: firstPromptSendContracts };

/** Requests that are answered by events, by namespace. */
export const streamContracts = { chatStream: chatStreamContract, helpStream: helpStreamContract };

/** The typed client has no namespace for these: the views that use them build their own clients. */
export const unkeyedRequestTables = { plan: planContracts, transcription: transcriptionContracts };
/**
 * An area can be split between the maps: the requests of `version` have a namespace above, while
 * its preview events are listed here under `versionPreview`. `plan` is unkeyed for both its
 * requests and its events. When a table is added, keep its key different from those in the keyed
 * map of the same kind, because merging the two by spread would let the later entry replace the
 * earlier one without an error.
 */
export const unkeyedEventTables = { plan: planEvents, versionPreview: versionPreviewEvents };
