/*
 * Creates the connection for remote machines, starts it after mounting and provides it to the
 * layout and the pages inside.
 */
import { type ReactNode, useEffect, useState } from "react";
import { IpcRemoteMachineConnection } from "#ui/machines/connection.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { RootLayout } from "./root-layout.tsx";

/** Gives every page the services of the window, and its frame. */
export function RootProviders({ children }: { children: ReactNode }) {
  // The initializer runs on the first render only, so later renders keep the same connection.
  const [connection] = useState(() => new IpcRemoteMachineConnection());
  useEffect(() => connection.start(), [connection]);
  return (
    <RemoteMachineProvider connection={connection}>
      <RootLayout>{children}</RootLayout>
    </RemoteMachineProvider>
  );
}
