import { useId, useState } from "react";
import type { DeviceGrant, PairingRequest } from "#bridge/contracts/morvint.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useActiveGrants, useHostAction, usePendingPairings } from "./use-mobile-host.ts";

export function PairedDevices() {
  const pairings = usePendingPairings();
  const grants = useActiveGrants();
  return (
    <div>
      <h4 className="font-medium">Paired devices</h4>
      <p className="text-small text-2">
        A paired device can read your chats, send prompts and run commands on this computer. Start a
        pairing on your phone, and it appears here.
      </p>
      {pairings.map((pairing) => (
        <PairingRow key={pairing.pairingId} pairing={pairing} />
      ))}
      {grants.map((grant) => (
        <GrantRow key={grant.grantId} grant={grant} />
      ))}
    </div>
  );
}

function PairingRow({ pairing: { pairingId, controllerDevice } }: { pairing: PairingRequest }) {
  const fieldId = useId();
  const [code, setCode] = useState("");
  const verificationCode = code.trim();
  const approve = useHostAction(
    () => ipcClient.morvint.approvePairing({ pairingId, verificationCode }),
    { success: `Paired with ${controllerDevice.name}.`, failure: "Could not pair" },
  );
  return (
    <SettingRow
      htmlFor={fieldId}
      label={`${controllerDevice.name} wants to pair`}
      description="Enter the code that the device shows."
    >
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          approve.run();
        }}
      >
        <TextField
          id={fieldId}
          mono
          placeholder="Verification code"
          autoComplete="off"
          value={code}
          onValueChange={setCode}
        />
        <Button type="submit" variant="ask" disabled={!verificationCode} busy={approve.isPending}>
          Approve
        </Button>
      </form>
    </SettingRow>
  );
}

function GrantRow({ grant: { grantId, controllerDeviceId, createdAt } }: { grant: DeviceGrant }) {
  const revoke = useHostAction(() => ipcClient.morvint.revokeGrant({ grantId }), {
    success: "The device no longer has access.",
    failure: "Could not revoke",
  });
  return (
    <SettingRow
      label={<span className="font-mono text-code">{controllerDeviceId}</span>}
      description={`Paired on ${new Date(createdAt).toLocaleDateString()}`}
    >
      <Button variant="danger-line" busy={revoke.isPending} onClick={revoke.run}>
        Revoke
      </Button>
    </SettingRow>
  );
}
