/**
 * Renders one centred, muted line of credit and takes no props.
 */
export const MadeWithVelkrinStudio = () => (
  <p className="p-4 text-center text-sm text-muted-foreground">Made with Morvint Studio</p>
);
