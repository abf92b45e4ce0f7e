import { type ReactNode, useEffect, useState } from "react";
import { ChatStreamProvider } from "#ui/shared/chat-stream/provider.ts";
import { IpcRemoteMachineConnection } from "#ui/machines/connection.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";

/** Connects the window with the machines of the host for as long as it is mounted. */
export function HostMachinesProvider({ children }: { children: ReactNode }) {
  const [connection] = useState(() => new IpcRemoteMachineConnection());
  useEffect(() => connection.start(), [connection]);
  return (
    <RemoteMachineProvider connection={connection}>
      <ChatStreamProvider>{children}</ChatStreamProvider>
    </RemoteMachineProvider>
  );
}
