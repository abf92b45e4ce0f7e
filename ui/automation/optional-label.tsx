/*
 * Renders a field label followed by the translated word for "optional" in a lighter style.
 */
import { useTranslator } from "#ui/base/translations/translator.ts";
export function OptionalLabel({ children }: { children: string }) {
  const { t } = useTranslator("home");
  return (
    <>
      {children} <span className="font-normal text-3">{t("automation.optional")}</span>
    </>
  );
}
