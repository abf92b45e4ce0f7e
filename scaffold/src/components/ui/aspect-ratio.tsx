/*
 * Passes on the Radix box that keeps its content at a given ratio.
 */
import { AspectRatio as AspectRatioPrimitive } from "radix-ui";

const AspectRatio = AspectRatioPrimitive.Root;

export { AspectRatio };
