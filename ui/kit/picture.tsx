import { type ComponentProps, useCallback, useEffect, useEffectEvent, useState } from "react";
import { cn } from "./cn.ts";

interface PictureProps extends Pick<ComponentProps<"img">, "title" | "className"> {
  /** An address must be one of the window's own page. */
  src: string | Blob;
  alt?: string;
  /** The media type, where the address does not tell it. */
  type?: string;
  onError?(): void;
}

/** A picture that may come from a stranger. A drawing fills the room that it is given. */
export function Picture({ src, type, ...props }: PictureProps) {
  if (isDrawing(src, type)) return <LoadedDrawing src={src} {...props} />;
  return typeof src === "string" ? (
    <img src={src} {...props} />
  ) : (
    <BlobImage blob={src} {...props} />
  );
}

/** Whether it is an SVG. The host sends none to an `img` from an address that tells no type. */
const isDrawing = (src: string | Blob, type = typeof src === "string" ? "" : src.type) =>
  type.startsWith("image/svg") || (typeof src === "string" && /\.svg$/i.test(src));

function BlobImage({ blob, ...props }: { blob: Blob } & ComponentProps<"img">) {
  const show = useCallback(
    (image: HTMLImageElement) => {
      const url = URL.createObjectURL(blob);
      image.src = url;
      return () => URL.revokeObjectURL(url);
    },
    [blob],
  );
  return <img ref={show} {...props} />;
}

function LoadedDrawing({ src, alt = "", title, className, onError }: PictureProps) {
  const [text, setText] = useState<string>();
  const fail = useEffectEvent(() => onError?.());
  useEffect(() => {
    let isShown = true;
    loadText(src).then(
      (loaded) => isShown && setText(loaded),
      () => isShown && fail(),
    );
    return () => void (isShown = false);
  }, [src]);
  return <Drawing text={text} title={title ?? alt} className={className} />;
}

async function loadText(src: string | Blob): Promise<string> {
  const response = typeof src === "string" ? await fetch(src) : new Response(src);
  // Not translated: nobody reads it.
  if (!response.ok) throw new Error(`No drawing: ${response.status}`);
  return response.text();
}

interface DrawingProps {
  /** The source of an SVG; undefined until it is loaded. */
  text: string | undefined;
  title: string;
  className?: string | undefined;
}

/**
 * An image runs no scripts, and in a frame like this one it has a process of its own: a small SVG can
 * draw without end.
 */
export function Drawing({ text, title, className }: DrawingProps) {
  return (
    <iframe
      title={title}
      tabIndex={-1}
      sandbox=""
      // A frame that gets its second document while it loads the first stays blank in Chromium.
      srcDoc={
        text &&
        `<style>${centred}</style><img alt="" src="data:image/svg+xml,${encodeURIComponent(text)}">`
      }
      // A drawing has nothing to click on, and would keep clicks and keys from what it is a part of.
      // Most are black where they name no colour.
      className={cn("pointer-events-none size-full bg-on-picture scheme-light", className)}
    />
  );
}

const centred = `
  body { display: flex; height: 100vh; margin: 0 }
  img { max-width: 100%; max-height: 100%; margin: auto }
`;
