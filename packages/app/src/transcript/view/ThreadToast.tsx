import { useEffect } from "react";
import { useLatest } from "../../ui/hooks";
import { Toast, ToastPlace } from "../../ui/Toast";

const SHOWN_MS = 8000;

/** A short notice about a message that is gone, so it can't stand at the message itself. */
export function ThreadToast({ text, onEnd }: { readonly text: string; readonly onEnd: () => void }) {
  const end = useLatest(onEnd);
  useEffect(() => {
    const timer = setTimeout(() => end.current(), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [end]);
  return (
    <ToastPlace>
      <Toast error>{text}</Toast>
    </ToastPlace>
  );
}
