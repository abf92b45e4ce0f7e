import type { ComponentProps, ReactNode } from "react";
import { cn } from "./cn.ts";
import { initialOf } from "./initial.ts";

const tints = ["bg-tint-steel", "bg-tint-moss", "bg-tint-slate"];

interface PictureCardProps extends Omit<ComponentProps<"button">, "title"> {
  title: string;
  /** The address of the picture; without one the initial stands on a dull ground. */
  src?: string;
  selected?: boolean;
  /** Rendered instead of a picture address. */
  picture?: ReactNode;
}

/** An app, a template or a media file as a picture with its name on the foot. */
export function PictureCard({
  title,
  src,
  picture,
  selected,
  className,
  ...props
}: PictureCardProps) {
  return (
    <button
      type="button"
      className={cn(
        "relative block aspect-picture w-full overflow-hidden rounded-2 border border-line-2",
        selected && "outline-2 outline-offset-1 outline-accent focus-visible:outline-offset-3",
        className,
      )}
      {...props}
    >
      {picture ??
        (src ? (
          <img src={src} alt="" className="size-full object-cover object-top" />
        ) : (
          <span
            aria-hidden
            className={cn(
              "grid size-full place-items-center text-initial text-on-picture/66 tint-shade",
              tints[title.length % tints.length],
            )}
          >
            {initialOf(title)}
          </span>
        ))}
      <span className="own-direction absolute inset-x-0 bottom-0 truncate px-2.5 pt-8 pb-2 font-semibold text-on-picture picture-foot">
        {title}
      </span>
    </button>
  );
}
