import type { ReactNode } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";

export function MacNotificationHelp({ open, onClose }: { open: boolean; onClose: () => void }) {
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title="Allow Notifications on macOS"
      description="If you didn't receive a test notification, you may need to allow notifications for Morvint Studio in macOS. Here are two ways to do it:"
      footer={
        <Button variant="ink" onClick={onClose}>
          Got it
        </Button>
      }
    >
      <div className="flex flex-col gap-2">
        <Way title="Option 1: From the Notification Permission Prompt">
          Click the <b>"Options"</b> dropdown on the notification and select <b>"Allow"</b>.
        </Way>
        <Way title="Option 2: System Settings">
          Open <b>System Settings → Notifications → Application Notifications → Morvint Studio</b>{" "}
          and enable <b>"Allow Notifications"</b>.
        </Way>
      </div>
    </Dialog>
  );
}

function Way({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="rounded-2 border bg-sunken p-3">
      <h3 className="font-medium">{title}</h3>
      <p className="text-2 [&>b]:font-semibold">{children}</p>
    </section>
  );
}
