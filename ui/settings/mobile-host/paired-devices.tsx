/*
 * Lists the devices that ask to be paired, and below them those that already have access. Each row
 * runs its own action and keeps no result: a success invalidates the queries of both lists, and
 * the refetched answers decide which rows remain. An approved request is therefore never moved
 * from one list to the other by hand.
 */
import { useId, useState } from "react";
import type { DeviceGrant, PairingRequest } from "#bridge/contracts/morvint.ts";
import { withLatinDigits } from "#bridge/shared/latin-digits.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useActiveGrants, useHostAction, usePendingPairings } from "./use-mobile-host.ts";

/**
 * Both hooks give an empty array while they load or after they fail, so in those cases only the
 * heading and its text are shown.
 */
export function PairedDevices() {
  const { t } = useTranslator("settings");
  const pairings = usePendingPairings();
  const grants = useActiveGrants();
  return (
    <div>
      <h4 className="font-medium">{t("mobileHost.pairedDevices")}</h4>
      <p className="text-small text-2">{t("mobileHost.pairedDeviceCanRead")}</p>
      {pairings.map((pairing) => (
        <PairingRow key={pairing.pairingId} pairing={pairing} />
      ))}
      {grants.map((grant) => (
        <GrantRow key={grant.grantId} grant={grant} />
      ))}
    </div>
  );
}

/**
 * The parent keys each row by `pairingId`, so a poll that brings the same request again keeps the
 * code typed so far. `useId` gives each row's field an id of its own, which ties the label to the
 * right one.
 */
function PairingRow({ pairing: { pairingId, controllerDevice } }: { pairing: PairingRequest }) {
  const { t } = useTranslator("settings");
  const fieldId = useId();
  // Holds the text just as it was typed, blanks included. The cleaned code is derived from it and
  // never written back, so the field doesn't change under the user's hands.
  const [code, setCode] = useState("");
  // Devices show it in groups.
  const verificationCode = withLatinDigits(code).replaceAll(/\s/g, "");
  // The host gets the cleaned code: `123 456` is sent as `123456`. A failure leaves the typed text
  // in place, so that it can be corrected.
  const approve = useHostAction(
    () => ipcClient.morvint.approvePairing({ pairingId, verificationCode }),
    {
      success: t("mobileHost.pairedWith", { name: controllerDevice.name }),
      failure: t("mobileHost.couldNotPair"),
    },
  );
  return (
    <SettingRow
      htmlFor={fieldId}
      label={t("mobileHost.wantsPair", { name: controllerDevice.name })}
      description={t("mobileHost.enterCodeDeviceShows")}
    >
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          // A field with nothing but blanks cleans to an empty string, which disables the submit
          // button.
          approve.run();
        }}
      >
        <TextField
          id={fieldId}
          mono
          placeholder={t("mobileHost.verificationCode")}
          autoComplete="off"
          value={code}
          onValueChange={setCode}
        />
        <Button type="submit" variant="ask" disabled={!verificationCode} busy={approve.isPending}>
          {t("mobileHost.approve")}
        </Button>
      </form>
    </SettingRow>
  );
}

/**
 * The name falls back to the device id when it is null or undefined. The id stands in the
 * description in any case, which tells two devices of the same name apart.
 */
function GrantRow({ grant }: { grant: DeviceGrant }) {
  const { grantId, controllerDeviceId, controllerName, createdAt } = grant;
  const { t, format } = useTranslator("settings");
  // Runs on the click, without a question first. The row goes once the refetched grant is missing
  // or no longer `active`.
  const revoke = useHostAction(() => ipcClient.morvint.revokeGrant({ grantId }), {
    success: t("mobileHost.deviceNoLongerAccess"),
    failure: t("mobileHost.couldNotRevoke"),
  });
  return (
    <SettingRow
      label={controllerName ?? controllerDeviceId}
      description={
        <>
          {t("mobileHost.pairedOn", {
            date: format.date(new Date(createdAt), { dateStyle: "short" }),
          })}{" "}
          · <span className="font-mono">{controllerDeviceId}</span>
        </>
      }
    >
      <Button variant="danger-line" busy={revoke.isPending} onClick={revoke.run}>
        {t("mobileHost.revoke")}
      </Button>
    </SettingRow>
  );
}
