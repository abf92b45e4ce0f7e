/*
 * Shows sample texts in a font file at several sizes. An effect registers the file with the
 * document under a fixed family name, and the sample styles refer to that name, so the browser
 * applies the font once it has loaded.
 */
import { useEffect } from "react";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { StreamedFile } from "./streamed-viewer.tsx";
import { ViewerFrame } from "./viewer-frame.tsx";

/**
 * The registered face and the styles must use the same name, or the samples would stay in the
 * fallback font.
 */
const family = "velkrin-font-preview";
// Not translated: it shows each letter of the font.
const pangram = "The quick brown fox jumps over the lazy dog";
// Not translated: it shows letters of the font.
const alphabet = "Aa Bb Cc";
const characters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ abcdefghijklmnopqrstuvwxyz 0123456789";
const ladderSizes = [12, 16, 24, 32, 48];

/**
 * A size of 24 gives a line height of 30 pixels. The samples appear in sans-serif until the font
 * is ready, or for good if it fails to load.
 */
const specimen = (fontSize: number) => ({ font: `${fontSize}px / 1.25 ${family}, sans-serif` });

export function FontViewer(file: StreamedFile) {
  const { t } = useTranslator("home");
  const { url } = file;
  // The cleanup removes the face when the URL changes or the viewer closes. Otherwise faces of
  // earlier files would remain in the document under the same name and compete with the new one.
  useEffect(() => {
    const face = new FontFace(family, `url("${url}")`, { display: "swap" });
    document.fonts.add(face);
    return () => void document.fonts.delete(face);
  }, [url]);

  return (
    <ViewerFrame file={file}>
      <div className="mx-auto flex max-w-2xl flex-col gap-4 p-6 wrap-anywhere">
        <p className="text-small text-3">
          {t("files.viewers.fontSpecimen", { filePath: fileNameOf(file.filePath) })}
        </p>
        <p style={specimen(60)}>{alphabet}</p>
        <p style={specimen(24)}>{pangram}</p>
        <p style={specimen(14)}>{characters}</p>
        <div className="flex flex-col gap-2 border-t pt-4">
          {ladderSizes.map((size) => (
            <p key={size} className="flex items-baseline gap-3">
              <span className="w-4 shrink-0 text-right text-micro text-3 tabular-nums">{size}</span>
              <span className="truncate" style={specimen(size)}>
                {pangram}
              </span>
            </p>
          ))}
        </div>
      </div>
    </ViewerFrame>
  );
}
