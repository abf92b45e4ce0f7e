import { Button } from "#ui/kit/button.tsx";
import { Toast } from "#ui/kit/toast.tsx";

interface InputRequiredToastProps {
  message: string;
  onResponse: (answer: "y" | "n") => void;
  onClose: () => void;
}

export function InputRequiredToast({ message, onResponse, onClose }: InputRequiredToastProps) {
  const answer = (text: "y" | "n") => () => {
    onResponse(text);
    onClose();
  };
  return (
    <Toast variant="ask" title="Input Required" closeLabel="Close" onClose={onClose}>
      <p className="whitespace-pre-wrap">{withoutBlankLines(message)}</p>
      <div className="mt-2 flex gap-2">
        <Button size="sm" variant="ask" onClick={answer("y")}>
          Yes
        </Button>
        <Button size="sm" onClick={answer("n")}>
          No
        </Button>
      </div>
    </Toast>
  );
}

function withoutBlankLines(text: string): string {
  return text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean)
    .join("\n");
}
