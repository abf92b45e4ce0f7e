/*
 * Shows generated images and videos as cards in the transcript. Both cards hand their input to one
 * hook, which turns the app's folder and the file's path into a page URL and a path on disk, and
 * both put their thumbnail or player into the same frame with prompt, paths and content. The URL
 * is there only while the state is finished and the file has not failed to load. A load error from
 * the thumbnail, the lightbox or the player goes back into the hook, and the media disappears
 * while the rest of the card stays.
 */
import { useAtomValue } from "jotai";
import { Image, Video } from "lucide-react";
import { type ReactNode, useState } from "react";
import { toPagePath } from "#bridge/shared/transport/scheme-path.ts";
import { MediaLightbox } from "#ui/shared/media/media-lightbox.tsx";
import { useApp } from "#ui/base/data/use-apps.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardNote, ToolCardSection } from "./frame/card-texts.tsx";
import {
  didNotFinish,
  keepClick,
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
  ToolCardStatus,
  ToolCardTeaser,
} from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

/** Where a file of an app is found; null for a path that leaves the app's folder. */
export function locateMedia(appFolder: string, path: string) {
  // Both kinds of slash separate segments, so "shots\..\a.png" yields a ".." just as
  // "shots/../a.png" does.
  const segments = path.split(/[/\\]/);
  // Whole segments are compared: "a..b.png" passes, "../b.png" does not. An empty folder, as when
  // there is no app, gives null too.
  if (!appFolder || !path || segments.includes("..")) return null;
  // toWellFormed comes first because encodeURIComponent throws on a lone surrogate. Each part is
  // encoded by itself, so the folder stays one segment of the URL: "/apps/shop" with "img/a b.png"
  // ends in "%2Fapps%2Fshop/img/a%20b.png". The osPath keeps the unencoded text.
  const encoded = [appFolder, ...segments].map((part) => encodeURIComponent(part.toWellFormed()));
  return {
    url: toPagePath(`velkrin-studio-media://media/${encoded.join("/")}`),
    osPath: [appFolder, ...segments].join("/"),
  };
}

/**
 * A missing path becomes "", for which locateMedia returns null; url and osPath are then both
 * undefined.
 */
function useGeneratedMedia({ properties: { path = "" }, state }: CardInput) {
  const { app } = useApp(useAtomValue(selectedAppIdAtom));
  // Holds the URL that failed and not a flag, so a card whose path changes tries the new file at
  // once.
  const [failedUrl, setFailedUrl] = useState<string>();
  const media = locateMedia(app?.resolvedPath ?? app?.path ?? "", path);
  return {
    osPath: media?.osPath,
    /** Set while there is something to show. */
    url: state === "finished" && media?.url !== failedUrl ? media?.url : undefined,
    onError: () => setFailedUrl(media?.url),
  };
}

export function ImageGenerationCard(input: CardInput) {
  const { t } = useTranslator("chat");
  const { url, osPath, onError } = useGeneratedMedia(input);
  // Not enough by itself to show the lightbox: that needs url as well, so a load error closes it
  // without a change here.
  const [isViewing, setViewing] = useState(false);
  // An empty prompt falls back too, which ?? would not do.
  const alt = input.properties.prompt || t("transcript.cards.generatedImage");
  return (
    <GenerationCard
      {...input}
      icon={<Image />}
      badge={t("transcript.cards.imageGeneration")}
      osPath={osPath}
    >
      {url && (
        <button
          type="button"
          title={t("transcript.cards.viewGeneratedImage")}
          aria-label={t("transcript.cards.viewGeneratedImage")}
          className="mb-2 ml-tall block size-thumb-sm cursor-zoom-in overflow-hidden rounded-2 border transition-opacity hover:opacity-80"
          onClick={(event) => {
            // The thumbnail lies inside the card and React's clicks bubble, so the click is held
            // here before the lightbox opens.
            keepClick(event);
            setViewing(true);
          }}
        >
          <img src={url} alt={alt} onError={onError} className="size-full object-cover" />
        </button>
      )}
      {url && isViewing && (
        <MediaLightbox
          imageUrl={url}
          alt={alt}
          filePath={osPath}
          onClose={() => setViewing(false)}
          onError={onError}
        />
      )}
    </GenerationCard>
  );
}

/**
 * Asks for a fold that is open at first, unlike the image card. The player's wrapper holds its
 * clicks, so that using the controls does not act on the card around it.
 */
export function VideoGenerationCard(input: CardInput) {
  const { t } = useTranslator("chat");
  const { url, osPath, onError } = useGeneratedMedia(input);
  return (
    <GenerationCard
      {...input}
      icon={<Video />}
      badge={t("transcript.cards.videoGeneration")}
      osPath={osPath}
      isOpenAtFirst
    >
      {url && (
        <div className="mx-2 mb-2 rounded-2 bg-sunken" onClick={keepClick}>
          <video
            controls
            src={url}
            title={input.properties.prompt || t("transcript.cards.generatedVideo")}
            onError={onError}
            className="mx-auto max-h-sm"
          />
        </div>
      )}
    </GenerationCard>
  );
}

interface GenerationCardProps extends CardInput {
  icon: ReactNode;
  badge: string;
  /**
   * Undefined when the file cannot be located; its section then gets no note.
   */
  osPath?: string;
  isOpenAtFirst?: boolean;
  /** The result. */
  children: ReactNode;
}

/**
 * The children stand after the card's body and not in it, so the media is kept apart from the
 * prompt and the paths that the body holds.
 */
function GenerationCard({
  properties: { prompt, path },
  content,
  state,
  icon,
  badge,
  osPath,
  isOpenAtFirst,
  children,
}: GenerationCardProps) {
  const { t } = useTranslator("chat");
  const fold = useFold(isOpenAtFirst);
  return (
    <ToolCard accentColor="violet" state={state} fold={fold}>
      <ToolCardHeader
        icon={icon}
        end={<ToolCardStatus pending={t("transcript.cards.generating")} aborted={didNotFinish} />}
      >
        <ToolCardBadge>{badge}</ToolCardBadge>
        <ToolCardTeaser>{prompt}</ToolCardTeaser>
      </ToolCardHeader>
      <ToolCardBody>
        <div className="flex flex-col gap-2 pl-bar">
          <ToolCardSection label={t("transcript.cards.prompt3")}>
            {prompt && <ToolCardNote className="italic">{prompt}</ToolCardNote>}
          </ToolCardSection>
          <ToolCardSection label={t("transcript.cards.savedTo")}>
            {path && <ToolCardNote className="font-mono">{path}</ToolCardNote>}
          </ToolCardSection>
          <ToolCardSection label={t("transcript.cards.absolutePathOs")}>
            {osPath && <ToolCardNote className="font-mono select-all">{osPath}</ToolCardNote>}
          </ToolCardSection>
          <ToolCardNote>{content}</ToolCardNote>
        </div>
      </ToolCardBody>
      {children}
    </ToolCard>
  );
}
