import { Cloud } from "lucide-react";
import { requestOpenCloudTask, useContinuationForSession } from "../../composer/queue/continuations";
import { Button } from "../../ui/Button";
import { Disclosure } from "../../ui/Disclosure";
import "./CloudSessionCards.css";
import { openLocalSession } from "./openSession";

/** Tells which cloud task a conversation goes on with, and leads back to it. */
export function CloudLocalSource({ directory, sessionID }: { readonly directory: string; readonly sessionID: string }) {
  const continuation = useContinuationForSession(directory, sessionID);
  if (!continuation) return null;
  const { taskID, title, sourceSessionID } = continuation;
  return (
    <Disclosure
      className="cloud-local-origin"
      data-testid="cloud-local-source"
      summary={
        <>
          <Cloud className="i i-s" />
          <span className="cut">云端来源 · {title}</span>
        </>
      }
    >
      <Button size="s" onClick={() => requestOpenCloudTask(directory, taskID)}>
        查看来源
      </Button>
      {sourceSessionID && sourceSessionID !== sessionID && (
        <Button size="s" onClick={() => openLocalSession(directory, sourceSessionID)}>
          原对话
        </Button>
      )}
    </Disclosure>
  );
}
