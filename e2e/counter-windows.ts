/*
 * Sets up real desktop windows that talk to state machines supplied by a test. The start builds a
 * shell around the test's page script, opens the bridge for the machine channels and connects the
 * handlers; windows are opened only afterwards. Machines run in a local actor host, and a remote
 * host makes them available to the windows. Both use the same clock, so a test controls time for
 * the two together. Call stop at the end to take everything down.
 */
import type { Page } from "@playwright/test";
import { channelLists } from "#bridge/bridge-script/channel-lists.ts";
import {
  distributedMachineContracts,
  distributedMachineEvents,
} from "#bridge/contracts/distributed-machine.ts";
import { connectHandlers } from "#bridge/host/handlers.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { TestShell } from "#host/desktop/test-support/test-shell.ts";
import { ActorHost } from "#host/machines/actor-host.ts";
import type { MachineDefinition } from "#host/machines/definition.ts";
import { createRemoteMachineManifest } from "#host/machines/manifest.ts";
import { registerDistributedMachineHandlers } from "#host/machines/remote-host/handlers.ts";
import {
  RemoteMachineHost,
  type RemoteMachineHostOptions,
} from "#host/machines/remote-host/remote-machine-host.ts";
import { CountingClock } from "#host/machines/test-support/test-clock.ts";
import { pageWithScript } from "./page-script.ts";

/** Real windows with a page of the test, and a host that runs nothing but a test's machines. */
export class CounterWindows {
  readonly shell: TestShell;
  readonly clock = new CountingClock();
  readonly actors = new ActorHost({ placement: "main", clock: this.clock, ids: defaultIdSource });
  readonly remote: RemoteMachineHost;
  /** What no window could be told. */
  readonly reports: unknown[] = [];

  private constructor(
    shell: TestShell,
    machines: readonly MachineDefinition[],
    limits: RemoteMachineHostOptions["limits"],
  ) {
    this.shell = shell;
    this.remote = new RemoteMachineHost({
      host: this.actors,
      manifest: createRemoteMachineManifest(machines),
      windows: windowRegistry,
      clock: this.clock,
      limits,
      // The field is set before the constructor's body runs, so an early error already finds the
      // list.
      reportError: (error) => this.reports.push(error),
    });
  }

  static async start(
    pageScript: string,
    machines: readonly MachineDefinition[],
    limits?: RemoteMachineHostOptions["limits"],
  ): Promise<CounterWindows> {
    const shell = await TestShell.start(await pageWithScript(pageScript));
    // Just the machine contracts are listed; the empty tables keep the result free of other
    // channels.
    const { invokeChannels, receiveChannels } = channelLists({
      requestTables: { distributedMachineContracts },
      eventTables: { distributedMachineEvents },
      sendTables: {},
      streamContracts: {},
    });
    // The windows are not open yet, so their bridge lets these through as well.
    const channels = await shell.options.bridge.channels;
    // The lists are extended in place, because the bridge holds on to these very arrays.
    channels.invokeChannels.push(...invokeChannels);
    channels.receiveChannels.push(...receiveChannels);
    const windows = new CounterWindows(shell, machines, limits);
    registerDistributedMachineHandlers(windows.remote);
    connectHandlers(shell.shell.ipc);
    return windows;
  }

  async openWindows(count: number): Promise<void> {
    for (let opened = 0; opened < count; opened += 1) {
      // Windows open one after another, each awaited before the next.
      await this.shell.openWindow();
    }
  }

  withPages<T>(act: (pages: Page[]) => Promise<T>): Promise<T> {
    // Any one page leads to the browser context, and that knows the pages of all windows.
    return this.shell.withPage((page) => act(page.context().pages()));
  }

  async stop(): Promise<void> {
    // Taken down in reverse: the remote host uses the actors, and the windows go last.
    this.remote.dispose();
    await this.actors.dispose();
    await this.shell.stop();
  }
}
