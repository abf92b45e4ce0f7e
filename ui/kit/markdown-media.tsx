import { Image } from "lucide-react";
import { type ComponentProps, createContext, useContext, useState } from "react";
import { Button } from "./button.tsx";
import { objectName } from "#bridge/shared/office/object-names.ts";
import { useKitTexts } from "./texts.ts";

/** What the user has let load. An edit above a picture gives its address to another element. */
const wanted = new Set<string>();

/** Decides about what the user wants to load: its site gets all that stands in the address. */
export const MediaGate = createContext((_address: string, load: () => void) => load());

/**
 * A picture or video of a text. One from elsewhere loads only when the user asks for it: its address
 * can carry away what the author of the text has read. So another address in its place asks again.
 */
export function MarkdownMedia({ src = "", alt, title }: ComponentProps<"img">) {
  const [, render] = useState({});
  const texts = useKitTexts();
  const passGate = useContext(MediaGate);
  if (objectName.test(src)) return alt;
  const host = otherHost(src);
  const isVideo = /\.(?:mp4|webm|ogg)$/i.test(src);
  if (host !== undefined && !wanted.has(src)) {
    return (
      <Button
        size="sm"
        title={src}
        className="max-w-full"
        onClick={(event) => {
          // The button may stand in a link.
          event.stopPropagation();
          event.preventDefault();
          passGate(src, () => {
            wanted.add(src);
            render({});
          });
        }}
      >
        <Image />
        <span className="truncate">
          {isVideo ? texts.loadVideo(host) : texts.loadPicture(host)}
        </span>
      </Button>
    );
  }
  return isVideo ? (
    <video controls src={src} title={alt} />
  ) : (
    <img src={src} alt={alt} title={title} />
  );
}

/** Undefined for what belongs to the window's page, and for data in the address itself. */
function otherHost(src: string): string | undefined {
  const url = URL.parse(src, location.href);
  if (!url || url.origin === location.origin || /^(data|blob):$/.test(url.protocol))
    return undefined;
  return url.host || url.protocol;
}
