/*
 * The page for unknown addresses: it names the error, logs the path and links back to the start.
 */
import { useEffect } from "react";
import { Link, useLocation } from "react-router-dom";

const NotFound = () => {
  const { pathname } = useLocation();

  // As an effect, this logs once for a path rather than at each render.
  useEffect(() => {
    console.error("404 Error: User attempted to access non-existent route:", pathname);
  }, [pathname]);

  return (
    <main className="flex min-h-svh flex-col items-center justify-center gap-3 bg-muted px-6 text-center">
      <h1 className="text-4xl font-semibold tracking-tight">404</h1>
      <p className="text-lg text-muted-foreground">Oops! Page not found</p>
      <Link to="/" className="underline underline-offset-4">
        Return to Home
      </Link>
    </main>
  );
};

export default NotFound;
