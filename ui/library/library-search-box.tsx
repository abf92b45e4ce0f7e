/*
 * A controlled search field: the caller holds the text and gets changes through onChange, while
 * the accessible name is translated here.
 */
import { SearchField } from "#ui/kit/search-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface LibrarySearchBoxProps {
  value: string;
  onChange: (text: string) => void;
  /**
   * Left out, it falls back to the text about themes and prompts.
   */
  placeholder?: string;
}

export function LibrarySearchBox({ value, onChange, placeholder }: LibrarySearchBoxProps) {
  const { t } = useTranslator("home");
  return (
    <SearchField
      aria-label={t("library.searchLibrary")}
      className="max-w-md"
      placeholder={placeholder ?? t("library.searchThemesAndPrompts")}
      value={value}
      onValueChange={onChange}
    />
  );
}
