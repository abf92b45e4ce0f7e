// Replace this page: its content is only a fallback until the app has a start page of its own.
import { MadeWithVelkrinStudio } from "@/components/made-with-velkrin-studio";

const Index = () => (
  <div className="flex min-h-svh flex-col bg-muted">
    <main className="flex flex-1 flex-col items-center justify-center gap-3 px-6 text-center">
      <h1 className="text-balance text-4xl font-semibold tracking-tight">
        Welcome to Your Blank App
      </h1>
      <p className="text-lg text-muted-foreground">Start building your amazing project here!</p>
    </main>
    <MadeWithVelkrinStudio />
  </div>
);

export default Index;
