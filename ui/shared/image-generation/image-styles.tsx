/*
 * Lists the styles that the image dialog offers as tiles, with phrases that are translated only
 * when they are shown.
 */
import { Box, Camera, Layers, Square } from "lucide-react";
import { phrase } from "#ui/base/translations/translator.ts";

/**
 * The value goes into the image request as its themeMode, while label, description and icon are
 * only for display. The const assertion keeps each value a literal type, which a plain string
 * would lose.
 */
export const imageStyles = [
  {
    value: "plain",
    label: phrase("home:shared.imageGeneration.plain"),
    description: phrase("home:shared.imageGeneration.noStyleApplied"),
    icon: <Square />,
  },
  {
    value: "3d-clay",
    label: phrase("home:shared.imageGeneration.n3dClay"),
    description: phrase("home:shared.imageGeneration.softRoundedClayAesthetic"),
    icon: <Box />,
  },
  {
    value: "real-photography",
    label: phrase("home:shared.imageGeneration.photography"),
    description: phrase("home:shared.imageGeneration.photorealisticDslrQuality"),
    icon: <Camera />,
  },
  {
    value: "isometric-illustration",
    label: phrase("home:shared.imageGeneration.isometric"),
    description: phrase("home:shared.imageGeneration.cleanGeometricIllustrations"),
    icon: <Layers />,
  },
] as const;
