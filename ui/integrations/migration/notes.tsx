import { Banner } from "#ui/kit/banner.tsx";

export function MigrationNotes({ notes }: { notes: string[] }) {
  return notes.map((note) => (
    <Banner key={note} variant="warn">
      <p className="whitespace-pre-wrap select-text">{note}</p>
    </Banner>
  ));
}
