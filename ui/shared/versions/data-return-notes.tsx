/*
 * Lists what happens to an app's databases when its code goes back: lost rows and objects, later
 * chats, databases that stay as they are, and a missing one. `DataReturnNotes` shows only the
 * notes that apply to the given data, and uses `placeName` to label each database that stays. The
 * user's choice is held by the caller, which passes it in and hears of changes.
 */
import { type DataReturn, losesData, type SqlPlace } from "#bridge/shared/data-return.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/** Names a database to somebody who may know no branch by its id. */
export function placeName({ service, isProduction }: SqlPlace, t: (text: Phrase) => string) {
  return isProduction ? `${service}, ${t(phrase("chat:dataReturn.production"))}` : service;
}

interface DataReturnNotesProps {
  data: DataReturn;
  isDataLeft: boolean;
  onLeaveData: (isLeft: boolean) => void;
}

/** Says what becomes of an app's data when its code goes back, and lets the user leave them alone. */
export function DataReturnNotes({ data, isDataLeft, onLeaveData }: DataReturnNotesProps) {
  const { t, format } = useTranslator("chat");
  // `laterChats` may be absent and then counts as an empty list.
  const { lost, staying, isMissing, laterChats = [] } = data;
  // Null rows mean that the number is unknown, which differs from 0. With `lost.rows` at 5 the
  // text gives the count 5; with 0 rows, or no `lost` at all, `rows` is falsy and its paragraph is
  // left out.
  const rows =
    lost?.rows === null
      ? t("dataReturn.losesUnknownRows")
      : lost && lost.rows > 0 && t("dataReturn.losesRows", { count: lost.rows });
  const objects = lost?.objects ?? [];
  // `empty:hidden` removes the grid when not one note is rendered.
  return (
    <div className="grid gap-2 empty:hidden">
      {rows && <p>{rows}</p>}
      {objects.length > 0 && (
        <p className="wrap-anywhere">
          {t("dataReturn.losesObjects", { names: format.list(objects) })}
        </p>
      )}
      {laterChats.length > 0 && (
        <p className="wrap-anywhere">
          {t("dataReturn.laterChats", { names: format.list(laterChats) })}
        </p>
      )}
      {losesData(data) && (
        <Checkbox
          label={t("dataReturn.leaveDatabase")}
          checked={isDataLeft}
          onCheckedChange={onLeaveData}
        />
      )}
      {staying.map((place) => (
        <Banner key={place.database} variant="warn">
          {t("dataReturn.stays", { place: placeName(place, t) })}
        </Banner>
      ))}
      {isMissing && <Banner variant="warn">{t("dataReturn.isMissing")}</Banner>}
    </div>
  );
}
