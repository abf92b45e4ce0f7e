/*
 * Draws the picture of a template, either its image or a small vector sketch made of rounded
 * rectangles. The image is used as long as the loading hook gives a source; otherwise the
 * template's id picks a sketch, and an id without one gets the bare window frame. Both forms fill
 * the same box and carry the title as their accessible name.
 */
import type { AppTemplate } from "#bridge/contracts/template.ts";
import { cn } from "#ui/kit/cn.ts";
import { useLoadablePicture } from "#ui/shared/media/use-loadable-picture.ts";

/**
 * Measured in units of the 388 by 160 view box. x and y together are the React key, so two blocks
 * of one sketch must not start at the same point.
 */
type Block = [x: number, y: number, width: number, height: number, opacity?: number];

interface Sketch {
  /**
   * A background class for the whole svg, not a color value.
   */
  ground: string;
  /**
   * Painted in order, so later blocks lie on top of earlier ones.
   */
  blocks: readonly Block[];
}

/**
 * The frame is centred: 94 units on the left, 200 wide, 94 left over on the right. It ends at 32 +
 * 160 = 192, below the view box, so its lower edge is never seen.
 */
const page: readonly Block[] = [
  [94, 32, 200, 160, 0.14],
  [102, 40, 6, 6, 0.5],
  [112, 40, 6, 6, 0.5],
  [122, 40, 6, 6, 0.5],
];

/** What the apps of the built-in templates are like, as a page seen from afar. */
const sketches: Readonly<Record<string, Sketch>> = {
  react: {
    ground: "bg-tint-steel",
    blocks: [
      ...page,
      [144, 62, 100, 8, 0.8],
      [160, 76, 68, 5, 0.4],
      [176, 90, 36, 11, 0.8],
      [110, 114, 50, 60, 0.3],
      [169, 114, 50, 60, 0.3],
      [228, 114, 50, 60, 0.3],
    ],
  },
  next: {
    ground: "bg-tint-slate",
    blocks: [
      ...page,
      [94, 54, 52, 140, 0.14],
      [104, 64, 30, 5, 0.8],
      [104, 76, 24, 5, 0.4],
      [104, 88, 28, 5, 0.4],
      [104, 100, 20, 5, 0.4],
      [160, 64, 70, 8, 0.8],
      [160, 82, 120, 5, 0.4],
      [160, 94, 108, 5, 0.4],
      [160, 112, 120, 62, 0.3],
    ],
  },
  "react-vite-nitro": {
    ground: "bg-tint-moss",
    blocks: [
      [54, 32, 148, 160, 0.14],
      [62, 40, 6, 6, 0.5],
      [72, 40, 6, 6, 0.5],
      [82, 40, 6, 6, 0.5],
      [68, 62, 72, 8, 0.8],
      [68, 80, 120, 5, 0.4],
      [68, 92, 96, 5, 0.4],
      [68, 112, 120, 62, 0.3],
      [202, 86, 44, 2, 0.5],
      [246, 56, 88, 28, 0.3],
      [246, 90, 88, 28, 0.3],
      [246, 124, 88, 28, 0.3],
      [256, 67, 6, 6, 0.8],
      [256, 101, 6, 6, 0.8],
      [256, 135, 6, 6, 0.8],
    ],
  },
  "quayside-mini-store": {
    ground: "bg-tint-steel",
    blocks: [
      ...page,
      [110, 60, 80, 52, 0.3],
      [198, 60, 80, 52, 0.3],
      [110, 118, 46, 5, 0.4],
      [166, 117, 24, 8, 0.8],
      [198, 118, 40, 5, 0.4],
      [254, 117, 24, 8, 0.8],
      [110, 136, 80, 52, 0.3],
      [198, 136, 80, 52, 0.3],
    ],
  },
};

/**
 * For ids that have no entry above, such as those of community templates.
 */
const plain: Sketch = { ground: "bg-tint-slate", blocks: page };

interface TemplatePictureProps {
  template: AppTemplate;
  className?: string;
}

/** The template's own picture; without one, a sketch. */
export function TemplatePicture({ template, className }: TemplatePictureProps) {
  const { src, onError } = useLoadablePicture(template.imageUrl);
  const look = cn("size-full", className);
  if (src) {
    return (
      <img
        src={src}
        alt={template.title}
        loading="lazy"
        onError={onError}
        className={cn(look, "object-cover object-top")}
      />
    );
  }
  const { ground, blocks } = sketches[template.id] ?? plain;
  // `slice` scales the sketch until it covers the box and cuts the sides evenly, keeping the top.
  // A box of 388 by 200 scales it by 1.25 to a width of 485, so 48.5 pixels go on either side.
  return (
    <svg
      role="img"
      aria-label={template.title}
      viewBox="0 0 388 160"
      preserveAspectRatio="xMidYMin slice"
      className={cn(look, ground, "tint-shade fill-on-picture")}
    >
      {blocks.map(([x, y, width, height, opacity]) => (
        <rect key={`${x} ${y}`} {...{ x, y, width, height, opacity }} rx={2} />
      ))}
    </svg>
  );
}
