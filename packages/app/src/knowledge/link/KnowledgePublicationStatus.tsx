import { useEffect, useMemo } from "react";
import { inLanguage, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { useStoreValue } from "../../ui/hooks";
import { Notice } from "../../ui/Notice";
import { onPageEvent } from "../../util/pageEvents";
import { formatLocalTime } from "./accountStatus";
import "./KnowledgePublicationStatus.css";
import {
  isKnowledgePublicationRecoverable,
  type KnowledgePublicationRecord,
  knowledgePublicationGuidance,
  knowledgePublicationLabel,
  knowledgePublicationReceipt,
} from "./publication";
import { createPublicationCheck, type PublicationTarget } from "./publicationCheck";

/** Where the publication of one project's knowledge stands, with a way to verify and recover it. */
export function KnowledgePublicationStatus(target: PublicationTarget) {
  useLocale();
  const { directory, projectId, endpoint, actorID, accountVersion } = target;
  const check = useMemo(
    () => createPublicationCheck({ directory, projectId, endpoint, actorID, accountVersion }),
    [directory, projectId, endpoint, actorID, accountVersion],
  );
  const title = inLanguage("知识发布状态", "Knowledge publication");
  const { record, error, busy } = useStoreValue(check);

  useEffect(() => {
    const stopListening = onPageEvent("ostrel:knowledge-publication-refresh", check.refresh);
    window.addEventListener("focus", check.resume);
    return () => {
      stopListening();
      window.removeEventListener("focus", check.resume);
      check.dispose();
    };
  }, [check]);

  return (
    <section className="knowledge-publication" aria-label={title}>
      <h4>{title}</h4>
      <p className="muted">
        {inLanguage(
          "开发或审查完成、Spec 本地归档与知识发布分别记录。恢复只处理此目标的已有发布记录。",
          "Finished development or review, the local archive of a Spec and the publication of knowledge are recorded separately. Recovery only deals with the existing publication record of this target.",
        )}
      </p>
      <p role="status" aria-busy={busy}>
        {record
          ? knowledgePublicationLabel(record)
          : inLanguage("尚未检查此目标的发布记录", "The publication record of this target has not been checked yet")}
      </p>
      {record && <PublicationFacts record={record} />}
      {error && <Notice tone="error" title={translatePhrase(error)} />}
      <div className="knowledge-actions">
        <Button size="s" busy={busy} onClick={check.check}>
          {busy ? inLanguage("正在核验…", "Verifying…") : inLanguage("检查知识发布", "Check publication")}
        </Button>
        {isKnowledgePublicationRecoverable(record) && (
          <Button size="s" disabled={busy} onClick={check.recover}>
            {inLanguage("核验并恢复原发布", "Verify and recover the original publication")}
          </Button>
        )}
      </div>
    </section>
  );
}

function PublicationFacts({ record }: { readonly record: KnowledgePublicationRecord }) {
  const { baseRevision, journal, changes = [], deferred, verified } = record;
  const revision = record.revision ?? journal?.publishedRevision;
  const changeId = record.changeId ?? journal?.changeId;
  const guidance = knowledgePublicationGuidance(record);
  const receipt = knowledgePublicationReceipt(record);
  return (
    <>
      {guidance && <p className="muted">{guidance}</p>}
      {record.local && record.status !== "not-checked-out" && (
        <p className="muted">
          {inLanguage(
            "本地发布记录；当前网络与远端权限尚未核验。",
            "A local publication record; neither network nor remote permissions have been verified.",
          )}
        </p>
      )}
      {receipt && (
        <div className="knowledge-receipt">
          <b>{receipt.title}</b>
          {receipt.revision && (
            <code>
              {inLanguage("revision：", "Revision: ")}
              {receipt.revision}
            </code>
          )}
          {receipt.changeId && (
            <code>
              {inLanguage("Change ID：", "Change ID: ")}
              {receipt.changeId}
            </code>
          )}
          {receipt.verifiedAt !== undefined && (
            <span>
              {inLanguage("核验时间：", "Verified: ")}
              {formatLocalTime(receipt.verifiedAt)}
            </span>
          )}
        </div>
      )}
      {baseRevision && (
        <code>
          {inLanguage("知识基线：", "Knowledge baseline: ")}
          {baseRevision}
        </code>
      )}
      {!verified && revision && (
        <code>
          {inLanguage("知识 revision：", "Knowledge revision: ")}
          {revision}
        </code>
      )}
      {!verified && changeId && (
        <code>
          {inLanguage("Change ID：", "Change ID: ")}
          {changeId}
        </code>
      )}
      {deferred && (
        <div>
          <p>
            {inLanguage(
              "发布后还有本地后续编辑，需核对并整合后才能再次发布。可让 Agent 检查该目标的 workspace 记录，核对原始路径并 resolve；此处不会自动合并。",
              "There are local edits from after the publication. Check and integrate them before you publish again. The agent can look at the target's workspace record, check the original paths and resolve them; nothing is merged here by itself.",
            )}
          </p>
          <ul>
            {deferred.paths.map((path) => (
              <li key={path}>
                <code>{path}</code>
              </li>
            ))}
          </ul>
          {deferred.truncated && (
            <p className="muted">
              {inLanguage(
                `共 ${deferred.pathCount} 个路径，此处仅显示部分。`,
                `${deferred.pathCount} paths in all; only some are shown here.`,
              )}
            </p>
          )}
        </div>
      )}
      {changes.length > 0 && (
        <ul>
          {changes.map(({ type, path }) => (
            <li key={`${type} ${path}`}>
              <code>
                {type} · {path}
              </code>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
