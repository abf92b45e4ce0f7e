import { Star } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface DatedNameProps {
  name: string;
  isFavorite?: boolean;
  age: ReactNode;
}

/** What a row says of a project or chat. Where both do not fit, the age gives way to the name. */
export function DatedName({ name, isFavorite, age }: DatedNameProps) {
  return (
    <span className="flex h-chip flex-wrap gap-x-2 overflow-hidden">
      <NameWithStar name={name} isFavorite={isFavorite} />
      <span className="ml-auto text-micro leading-chip font-normal text-3 group-hover:text-2 group-aria-[current]:text-2">
        {age}
      </span>
    </span>
  );
}

export function NameWithStar({ name, isFavorite }: Omit<DatedNameProps, "age">) {
  const { t } = useTranslator("home");
  return (
    <span className="flex max-w-full min-w-0 items-center gap-2">
      <span className="own-direction truncate">{name}</span>
      {isFavorite && (
        <Star
          aria-label={t("navigation.projectsSidebar.favorite")}
          className="fill-current text-2 icon-12"
        />
      )}
    </span>
  );
}
