export const MadeWithVelkrinStudio = () => (
  <div className="p-4 text-center">
    <a
      href="https://velkrin-studio.example"
      target="_blank"
      rel="noopener noreferrer"
      className="text-sm text-muted-foreground hover:text-foreground"
    >
      Made with VelkrinStudio
    </a>
  </div>
);
