/*
 * Shows how a migration would convert existing values, using example pairs of before and after.
 * Conversions are split by isKnown: known ones are only listed, while uncertain ones come with a
 * checkbox whose state the parent holds.
 */
import { Fragment } from "react";
import type { MigrationPreview, RowEffect } from "#bridge/contracts/migration.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Narrows the union to the one kind that carries examples and isKnown, so the code below can read
 * them without further checks.
 */
type Conversion = Extract<RowEffect, { kind: "converts" }>;

/**
 * The preview dialog uses this same filter to decide whether consent is needed, so the continue
 * button is locked exactly when the checkbox below is shown.
 */
export const conversionsOf = ({ effects }: MigrationPreview): Conversion[] =>
  effects.filter((effect) => effect.kind === "converts");

/** Rows of production before and after, since a type alone does not tell cents from whole amounts. */
export function ChangedValues({
  preview,
  isConfirmed,
  onConfirmedChange,
}: {
  preview: MigrationPreview;
  isConfirmed: boolean;
  onConfirmedChange: (isConfirmed: boolean) => void;
}) {
  const { t } = useTranslator("home");
  const conversions = conversionsOf(preview);
  // The order of [true, false] sets the order of the pair, and the cast is needed because map
  // doesn't keep the length in its type. Conversions with isKnown true, false, true give two known
  // and one uncertain.
  const [known, uncertain] = [true, false].map((isKnown) =>
    conversions.filter((one) => one.isKnown === isKnown),
  ) as [Conversion[], Conversion[]];
  return (
    <>
      {known.length > 0 && (
        <Banner title={t("integrations.migration.preview.effects.changedValues")}>
          <Examples conversions={known} />
        </Banner>
      )}
      {uncertain.length > 0 && (
        <Banner variant="warn" title={t("integrations.migration.preview.effects.uncertainValues")}>
          <Examples conversions={uncertain} />
          <p className="my-2">{t("integrations.migration.preview.effects.uncertainHint")}</p>
          <Checkbox
            checked={isConfirmed}
            onCheckedChange={onConfirmedChange}
            label={t("integrations.migration.preview.effects.confirmValues")}
          />
        </Banner>
      )}
    </>
  );
}

function Examples({ conversions }: { conversions: Conversion[] }) {
  const { t } = useTranslator("home");
  // An empty string would be invisible in the sentence, so it is shown as a pair of quotes, and
  // null gets a word of its own. Thus "" and null stay distinct, and "0" is shown as it is.
  const show = (value: string | null) =>
    value === "" ? '""' : (value ?? t("integrations.migration.preview.effects.nothing"));
  return (
    <ul className="my-1 list-inside list-disc">
      {conversions.map(({ object, examples }) => (
        <li key={object} className="wrap-anywhere select-text">
          <bdi dir="ltr">{object}:</bdi>
          {examples.map(([from, to], index) => (
            // Else the Hebrew values of two examples would change places.
            <Fragment key={index}>
              {index === 0 ? " " : ", "}
              <bdi dir="ltr">
                {t("integrations.migration.preview.effects.becomes", {
                  from: show(from),
                  to: show(to),
                })}
              </bdi>
            </Fragment>
          ))}
        </li>
      ))}
    </ul>
  );
}
