import { Box, Camera, Layers, Square } from "lucide-react";

export const imageStyles = [
  { value: "plain", label: "Plain", description: "No style applied", icon: <Square /> },
  {
    value: "3d-clay",
    label: "3D / Clay",
    description: "Soft, rounded clay aesthetic",
    icon: <Box />,
  },
  {
    value: "real-photography",
    label: "Photography",
    description: "Photorealistic DSLR quality",
    icon: <Camera />,
  },
  {
    value: "isometric-illustration",
    label: "Isometric",
    description: "Clean geometric illustrations",
    icon: <Layers />,
  },
] as const;
