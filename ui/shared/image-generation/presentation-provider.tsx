import { type ReactNode, useEffect, useState } from "react";
import { imageGenerationEvents } from "#bridge/contracts/image-generation.ts";
import type { ImageGenerationResult } from "#bridge/shared/machines/image-generation.ts";
import { createEventClient } from "#bridge/window/clients.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { buildAppMediaUrl } from "../media/media-addresses.ts";
import { MediaLightbox } from "../media/media-lightbox.tsx";
import { ImageGenerationToasts } from "./image-toasts.tsx";
import { useImageGenerationJobs } from "./use-image-generation.ts";

const events = createEventClient(imageGenerationEvents);

/** Lets the window start image jobs, and shows how they go on whatever page the user is. */
export function ImageGenerationPresentationProvider({ children }: { children: ReactNode }) {
  const { t } = useTranslator("home");
  // Kept here, since the viewer outlives the toast that opens it.
  const [viewed, setViewed] = useState<ImageGenerationResult>();
  const [toasts] = useState(() => new ImageGenerationToasts(setViewed));

  useEffect(() => {
    const unsubscribe = events.onPresentation((event) => toasts.present(event));
    return () => {
      unsubscribe();
      toasts.dismiss();
    };
  }, [toasts]);

  return (
    <>
      <FollowImageJobs />
      {children}
      {viewed && (
        <MediaLightbox
          imageUrl={buildAppMediaUrl(viewed.appId, viewed.fileName)}
          alt={t("shared.imageGeneration.generatedImage")}
          mediaFile={viewed}
          onClose={() => {
            setViewed(undefined);
            toasts.showProgress();
          }}
        />
      )}
    </>
  );
}

/** While an app is being deleted the host takes no new subscription, so the window keeps one. */
function FollowImageJobs() {
  useImageGenerationJobs();
  return null;
}
