import { SearchField } from "#ui/kit/search-field.tsx";

interface LibrarySearchBoxProps {
  value: string;
  onChange: (text: string) => void;
  placeholder?: string;
}

export function LibrarySearchBox({
  value,
  onChange,
  placeholder = "Search themes and prompts...",
}: LibrarySearchBoxProps) {
  return (
    <SearchField
      aria-label="Search library"
      className="max-w-md"
      placeholder={placeholder}
      value={value}
      onValueChange={onChange}
    />
  );
}
