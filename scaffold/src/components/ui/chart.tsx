/*
 * Gives Recharts charts a shared naming and colouring scheme. ChartContainer publishes the config
 * through context and writes each series' colour as a CSS variable limited to that one chart. The
 * tooltip and legend contents are rendered by Recharts inside the container, read the config back,
 * and use seriesOf to match an entry to its series for the label and icon. Both therefore work
 * only beneath a ChartContainer.
 */
import {
  createContext,
  useContext,
  useId,
  type ComponentProps,
  type ComponentType,
  type CSSProperties,
  type ReactNode,
} from "react";
import {
  Legend,
  ResponsiveContainer,
  Tooltip,
  type DefaultLegendContentProps,
  type TooltipContentProps,
} from "recharts";
import { cn } from "@/lib/utils";

/** Names the series of a chart; each one's colour is then the CSS variable --color-<key>. */
type ChartConfig = Record<
  string,
  { label?: ReactNode; icon?: ComponentType } & (
    | { color?: string; theme?: never }
    | { color?: never; theme: { light: string; dark: string } }
  )
>;

const ChartContext = createContext<ChartConfig | null>(null);

function useChart() {
  const config = useContext(ChartContext);
  if (!config) throw new Error("useChart must be used within a <ChartContainer />");
  return config;
}

function ChartContainer({
  id,
  className,
  children,
  config,
  ...props
}: ComponentProps<"div"> & {
  config: ChartConfig;
  children: ComponentProps<typeof ResponsiveContainer>["children"];
}) {
  // React's ids can hold characters such as colons, which would break the unquoted attribute
  // selector in ChartStyle; ":r1:" becomes "r1" and then "chart-r1". A passed id is not stripped,
  // so it must itself be valid in that selector.
  const uniqueId = useId().replace(/[^\w-]/g, "");
  const chartId = `chart-${id ?? uniqueId}`;
  return (
    <ChartContext value={config}>
      <div
        data-chart={chartId}
        className={cn(
          // Recharts styles texts in its own grey; a colour that a chart chose stays.
          "flex aspect-video justify-center text-xs [&_.recharts-cartesian-grid_line]:stroke-border/50 [&_.recharts-curve.recharts-tooltip-cursor]:stroke-border [&_.recharts-layer]:outline-none [&_.recharts-polar-grid_line]:stroke-border [&_.recharts-radial-bar-background-sector]:fill-muted [&_.recharts-rectangle.recharts-tooltip-cursor]:fill-muted [&_.recharts-reference-line_line]:stroke-border [&_.recharts-sector]:outline-none [&_.recharts-surface]:outline-none [&_.recharts-text[fill='#666']]:!fill-muted-foreground",
          className,
        )}
        {...props}
      >
        <ChartStyle id={chartId} config={config} />
        <ResponsiveContainer>{children}</ResponsiveContainer>
      </div>
    </ChartContext>
  );
}

function ChartStyle({ id, config }: { id: string; config: ChartConfig }) {
  // Writes the declarations for one theme and leaves out series without a colour. With sales {
  // color: "red" } and cost { theme: { light: "navy", dark: "aqua" } }, dark gives "--color-sales:
  // red; --color-cost: aqua;". The keys become part of the variable names as they are, so they
  // must be valid there.
  const colors = (theme: "light" | "dark") =>
    Object.entries(config)
      .map(([key, series]) => [key, series.theme?.[theme] ?? series.color])
      .filter(([, color]) => color)
      .map(([key, color]) => `--color-${key}: ${color};`)
      .join(" ");
  // The attribute selector keeps two charts on a page from sharing colours. The dark rule wins
  // beneath a .dark ancestor because its selector is more specific.
  return (
    <style>
      {`[data-chart=${id}] { ${colors("light")} }
        .dark [data-chart=${id}] { ${colors("dark")} }`}
    </style>
  );
}

/**
 * Recharts' own component; ChartTooltipContent goes into its content prop, where Recharts supplies
 * active, payload and label.
 */
const ChartTooltip = Tooltip;

/** The series that an entry of a tooltip or a legend belongs to. */
function seriesOf(config: ChartConfig, entry: object, key: unknown) {
  const data = "payload" in entry ? entry.payload : undefined;
  // Looks for the field on the entry first, then on the data row it carries in payload.
  const names = [entry, data].map((record) =>
    typeof record === "object" && record !== null
      ? (record as Record<string, unknown>)[String(key)]
      : undefined,
  );
  // Only a string can name a series. With key "browser" and a row { browser: "chrome" } the name
  // is "chrome"; with key "sales" and a row { sales: 120 } the number is passed over and the name
  // stays "sales".
  const name = names.find((one) => typeof one === "string") ?? key;
  // The second lookup lets the field itself have an entry: if config has no "chrome", the one for
  // "browser" is used.
  return config[String(name)] ?? config[String(key)];
}

type ChartTooltipContentProps = Partial<TooltipContentProps> &
  Pick<ComponentProps<"div">, "className"> & {
    hideLabel?: boolean;
    /**
     * Drops the colour mark only; the icon of a series is still drawn.
     */
    hideIndicator?: boolean;
    indicator?: "dot" | "line" | "dashed";
    /** The field of the data that names the series. */
    nameKey?: string;
    /** The field of the data that names the point. */
    labelKey?: string;
  };

function ChartTooltipContent({
  active,
  payload = [],
  className,
  indicator = "dot",
  hideLabel = false,
  hideIndicator = false,
  label,
  labelFormatter,
  labelClassName,
  formatter,
  nameKey,
  labelKey,
}: ChartTooltipContentProps) {
  // Must stay above the early return, since hooks have to run in the same order on each render.
  const config = useChart();
  const [first] = payload;
  // Nothing is drawn while the pointer is off the chart or when there are no entries.
  if (!active || !first) return null;

  // The heading is looked up like a series. For the label "January" without a labelKey, config is
  // searched for "January", and if it has no such entry the raw label is shown.
  const key = labelKey ?? String(label ?? first.dataKey ?? first.name);
  const title = seriesOf(config, first, key)?.label ?? label;
  // labelFormatter receives the title already looked up, not the raw label. A formatter replaces
  // the whole row, icon and name included, but is skipped for an entry without a value. It gets
  // the full payload, while its index counts only the entries left after the "none" ones are
  // dropped.
  return (
    <div
      className={cn(
        "grid min-w-32 items-start gap-1.5 rounded-lg border border-border/50 bg-background px-2.5 py-1.5 text-xs shadow-xl",
        className,
      )}
    >
      {!hideLabel && title !== undefined && (
        <div className={cn("font-medium", labelClassName)}>
          {labelFormatter ? labelFormatter(title, payload) : title}
        </div>
      )}
      {payload
        .filter(({ type }) => type !== "none")
        .map((item, index) => {
          const series = seriesOf(config, item, nameKey ?? item.name ?? item.dataKey ?? "value");
          // A data row can carry its own fill, as the slices of a pie do, and that wins over the
          // colour of the series.
          const color = item.payload?.fill ?? item.color;
          // The index keeps the keys distinct when several entries come from the same graphical
          // item.
          return (
            <div
              key={`${item.graphicalItemId}-${index}`}
              className="flex w-full items-center gap-2"
            >
              {formatter && item.value !== undefined ? (
                formatter(item.value, item.name, item, index, payload)
              ) : (
                <>
                  {series?.icon ? (
                    <series.icon />
                  ) : (
                    !hideIndicator && <Indicator kind={indicator} color={color} />
                  )}
                  <span className="flex-1 text-muted-foreground">{series?.label ?? item.name}</span>
                  {item.value !== undefined && (
                    <span className="font-mono font-medium tabular-nums">
                      {typeof item.value === "number"
                        ? item.value.toLocaleString()
                        : String(item.value)}
                    </span>
                  )}
                </>
              )}
            </div>
          );
        })}
    </div>
  );
}

/**
 * The colour travels in a CSS variable because class names are fixed text and cannot hold a value
 * known only at run time. The dashed kind has no width of its own: its two 1.5px borders meet to
 * form a 3px line. The cast is needed as CSSProperties does not list custom properties.
 */
function Indicator({ kind, color }: { kind: string; color?: string }) {
  return (
    <div
      className={cn(
        "shrink-0 rounded-[2px] border-[--indicator]",
        kind === "dot" && "size-2.5 bg-[--indicator]",
        kind === "line" && "h-3.5 w-1 bg-[--indicator]",
        kind === "dashed" && "h-3.5 w-0 border-[1.5px] border-dashed",
      )}
      style={{ "--indicator": color } as CSSProperties}
    />
  );
}

const ChartLegend = Legend;

/**
 * Meant as the content of ChartLegend, which hands in payload. The padding goes on the side that
 * faces the chart, so verticalAlign has to match the legend's real place. With hideIcon, a series
 * that has an icon gets the colour square instead.
 */
function ChartLegendContent({
  className,
  hideIcon = false,
  payload = [],
  verticalAlign = "bottom",
  nameKey,
}: Partial<Pick<DefaultLegendContentProps, "payload" | "verticalAlign">> & {
  className?: string;
  hideIcon?: boolean;
  nameKey?: string;
}) {
  const config = useChart();
  return (
    <div
      className={cn(
        "flex flex-wrap items-center justify-center gap-x-4 gap-y-1",
        verticalAlign === "top" ? "pb-3" : "pt-3",
        className,
      )}
    >
      {payload
        .filter(({ type }) => type !== "none")
        .map((item) => {
          // When an entry has no dataKey, "value" makes seriesOf read the entry's own value: {
          // value: "sales" } leads to the config entry for "sales".
          const key = nameKey ?? item.dataKey ?? "value";
          const series = seriesOf(config, item, key);
          return (
            <div
              key={item.value}
              className="flex items-center gap-1.5 [&>svg]:size-3 [&>svg]:text-muted-foreground"
            >
              {series?.icon && !hideIcon ? (
                <series.icon />
              ) : (
                <div
                  className="size-2 shrink-0 rounded-[2px]"
                  style={{ backgroundColor: item.color }}
                />
              )}
              {series?.label ?? item.value}
            </div>
          );
        })}
    </div>
  );
}

export {
  type ChartConfig,
  ChartContainer,
  ChartTooltip,
  ChartTooltipContent,
  ChartLegend,
  ChartLegendContent,
  ChartStyle,
};
