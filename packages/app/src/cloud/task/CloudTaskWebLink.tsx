import { ExternalLink } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntimeBoot } from "../../runtime/provider/hooks";
import { hasCloudBridge } from "../model/client";
import { cloudTaskWebUrl } from "../model/records";
import { useCloudServices, useCloudTasks } from "../model/services";

export interface CloudTaskWebLinkProps {
  readonly taskID: string;
  readonly directory?: string | undefined;
}

/** The task's page on the web. The host opens it signed in; the link itself names the task alone. */
export function CloudTaskWebLink({ taskID, directory: given }: CloudTaskWebLinkProps) {
  const boot = useRuntimeBoot();
  const directory = given ?? boot.directory;
  useLocale();
  const { operate } = useCloudServices();
  const { status } = useCloudTasks();
  const [hasFailed, setFailed] = useState(false);
  const url = cloudTaskWebUrl(status?.url, taskID);
  if (!url) return null;
  const open = (event: MouseEvent) => {
    setFailed(false);
    if (!hasCloudBridge()) return;
    event.preventDefault();
    operate(directory, taskID, "open-web").catch(() => setFailed(true));
  };
  return (
    <>
      <a
        className="btn quiet cloud-web-link"
        href={url}
        target="_blank"
        rel="noopener noreferrer"
        data-testid="cloud-task-open-web"
        onClick={open}
      >
        <ExternalLink className="i i-s" />
        {translate("cloud.detail.openWeb")}
      </a>
      {hasFailed && <span role="alert">{translate("cloud.detail.openWebFailed")}</span>}
    </>
  );
}
