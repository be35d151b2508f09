import { ArrowRight, Check } from "lucide-react";
import { type FormEvent, useLayoutEffect, useRef, useState } from "react";
import type { MessageKey } from "../../../i18n/catalogue";
import { translate } from "../../../i18n/translate";
import { useLocale } from "../../../i18n/useLocale";
import type { ProjectGalaxyDocument, ProjectGroup } from "../../../state/projectGroups";
import { Button } from "../../../ui/Button";
import { Select } from "../../../ui/Choice";
import { Dialog } from "../../../ui/Dialog";
import { SearchField, TextField } from "../../../ui/Field";
import { isComposingKey } from "../../../ui/layers";
import { Notice } from "../../../ui/Notice";
import "./GalaxyManager.css";
import {
  filterGalaxyProjects,
  type GalaxyProjectFilter,
  groupOfProject,
  type ManagedProject,
  validateGroupName,
} from "./managerModel";

export interface GalaxyManagerProps {
  readonly projects: readonly ManagedProject[];
  readonly galaxy: ProjectGalaxyDocument;
  /** The new group's id, or nothing when it failed. */
  readonly onCreateGroup: (name: string) => string | undefined;
  readonly onRenameGroup: (id: string, name: string) => boolean;
  readonly onDissolveGroup: (id: string) => void;
  /** Without a group the project stands where its directory puts it. */
  readonly onAssignProject: (projectId: string, groupId: string | undefined) => boolean;
  readonly onClose: () => void;
  readonly error?: string | null | undefined;
  readonly initialProjectId?: string | undefined;
  readonly initialGroupId?: string | undefined;
}

function initialFilter({
  galaxy,
  projects,
  initialGroupId,
  initialProjectId,
}: GalaxyManagerProps): GalaxyProjectFilter {
  const hasProject = projects.some(({ id }) => id === initialProjectId);
  if (initialGroupId === undefined || hasProject) return { kind: "all" };
  const isEmpty = !projects.some(({ id }) => groupOfProject(galaxy, id)?.id === initialGroupId);
  return { kind: "group", id: initialGroupId, candidates: isEmpty };
}

const testID = (what: string, id: string) => `galaxy-${what}-${encodeURIComponent(id)}`;

/** Groups and their members without dragging. All changes hold at once. */
export function GalaxyManager(props: GalaxyManagerProps) {
  const { projects, galaxy, onClose, onAssignProject, initialProjectId, initialGroupId } = props;
  useLocale();
  const createRef = useRef<HTMLInputElement>(null);
  const searchRef = useRef<HTMLInputElement>(null);
  const listRef = useRef<HTMLUListElement>(null);
  const firstRef = useRef<HTMLElement>(null);
  const [query, setQuery] = useState("");
  const [filter, setFilter] = useState(() => initialFilter(props));
  const [failure, setFailure] = useState<MessageKey>();
  const { visible, groupCounts, automaticCount, activeGroup } = filterGalaxyProjects(projects, galaxy, query, filter);
  const isCandidates = filter.kind === "group" && filter.candidates && activeGroup !== undefined;

  const showSearch = () => {
    searchRef.current?.focus();
    searchRef.current?.scrollIntoView({ block: "nearest" });
  };
  useLayoutEffect(() => {
    const id = initialProjectId && testID("project-group", initialProjectId);
    const choice = id && listRef.current?.querySelector<HTMLElement>(`[data-testid="${CSS.escape(id)}"]`);
    const isAsked = initialProjectId !== undefined || initialGroupId !== undefined;
    firstRef.current = choice || (isAsked && searchRef.current) || createRef.current;
    firstRef.current?.scrollIntoView({ block: "nearest" });
  }, [initialProjectId, initialGroupId]);

  const assign = (project: string, group: string | undefined) => {
    const isStored = onAssignProject(project, group);
    setFailure(isStored ? undefined : "home.galaxy.changeFailed");
    // The project may have left the list, and the focus with it.
    requestAnimationFrame(() => {
      if (document.activeElement === document.body) searchRef.current?.focus();
    });
  };
  const filterValue = activeGroup ? `group:${activeGroup.id}` : filter.kind === "automatic" ? "automatic" : "all";
  const chooseFilter = (value: string) => {
    if (value === "all" || value === "automatic") setFilter({ kind: value });
    else setFilter({ kind: "group", id: value.replace(/^group:/, ""), candidates: false });
  };
  const emptyKey = (): MessageKey => {
    if (query.trim() !== "" || filter.kind === "automatic") return "home.galaxy.noMatches";
    return isCandidates ? "home.galaxy.allAlreadyMembers" : "home.galaxy.noGroupMembers";
  };
  const error = props.error || (failure && translate(failure));

  return (
    <Dialog
      title={translate("home.galaxy.manage")}
      description={translate("home.galaxy.manageDescription")}
      closeLabel={translate("home.galaxy.closeManager")}
      className="galaxy-manager"
      data-testid="galaxy-manager"
      backdrop={{ className: "galaxy-manager-overlay", "data-testid": "galaxy-manager-overlay" }}
      width={640}
      initialFocusRef={firstRef}
      onClose={onClose}
      actions={
        <Button tone="primary" data-testid="galaxy-manager-done" onClick={onClose}>
          {translate("home.galaxy.done")}
        </Button>
      }
    >
      <CreateGroupForm inputRef={createRef} galaxy={galaxy} onCreate={props.onCreateGroup} />
      <section>
        <h3>
          {translate("home.galaxy.groups")} <span className="num muted">{galaxy.groups.length}</span>
        </h3>
        {galaxy.groups.length === 0 && <p className="muted">{translate("home.galaxy.noGroups")}</p>}
        <ul>
          {galaxy.groups.map((group) => (
            <GalaxyGroupRow
              key={group.id}
              group={group}
              galaxy={galaxy}
              memberCount={groupCounts.get(group.id) ?? 0}
              onRename={props.onRenameGroup}
              onDissolve={(id) => {
                props.onDissolveGroup(id);
                if (activeGroup?.id === id) setFilter({ kind: "all" });
                requestAnimationFrame(() => createRef.current?.focus());
              }}
              onManage={(id) => {
                setQuery("");
                setFilter({ kind: "group", id, candidates: false });
                showSearch();
              }}
            />
          ))}
        </ul>
      </section>
      <section>
        <h3>
          {translate("home.galaxy.projects")} <span className="num muted">{projects.length}</span>
        </h3>
        <p className="muted">{translate("home.galaxy.assignmentHint")}</p>
        {projects.length === 0 ? (
          <p className="muted">{translate("home.galaxy.noProjects")}</p>
        ) : (
          <>
            <div className="galaxy-manager-tools">
              <SearchField
                ref={searchRef}
                data-testid="galaxy-project-search"
                label={translate("home.galaxy.searchProjects")}
                placeholder={translate("home.galaxy.searchProjects")}
                value={query}
                onChange={(event) => setQuery(event.currentTarget.value)}
              />
              <Select
                data-testid="galaxy-project-filter"
                label={translate("home.galaxy.filterProjects")}
                value={filterValue}
                options={[
                  { value: "all", label: `${translate("home.galaxy.allProjects")} · ${projects.length}` },
                  { value: "automatic", label: `${translate("home.galaxy.automatic")} · ${automaticCount}` },
                  ...galaxy.groups.map(({ id, name }) => ({
                    value: `group:${id}`,
                    label: `${name} · ${groupCounts.get(id) ?? 0}`,
                  })),
                ]}
                onChange={chooseFilter}
              />
            </div>
            <p className="galaxy-manager-tools muted">
              <span role="status" className="grow" data-testid="galaxy-project-results">
                {translate("home.galaxy.filteredCount", { n: visible.length, total: projects.length })}
              </span>
              {activeGroup && (
                <Button
                  size="s"
                  data-testid="galaxy-members-toggle"
                  pressed={isCandidates}
                  onClick={() => {
                    setQuery("");
                    setFilter({ kind: "group", id: activeGroup.id, candidates: !isCandidates });
                  }}
                >
                  {translate(isCandidates ? "home.galaxy.showMembers" : "home.galaxy.addMembers")}
                </Button>
              )}
            </p>
            {isCandidates && (
              <p className="muted">{translate("home.galaxy.candidateHint", { name: activeGroup.name })}</p>
            )}
          </>
        )}
        <ul ref={listRef}>
          {visible.map((project) => (
            <ProjectRow
              key={project.id}
              project={project}
              galaxy={galaxy}
              isInitial={project.id === initialProjectId}
              addTo={isCandidates ? activeGroup : undefined}
              onAssign={assign}
            />
          ))}
        </ul>
        {projects.length > 0 && visible.length === 0 && (
          <p className="galaxy-manager-empty muted">
            {translate(emptyKey())}
            <Button
              size="s"
              data-testid="galaxy-project-reset-filter"
              onClick={() => {
                setQuery("");
                setFilter({ kind: "all" });
                searchRef.current?.focus();
              }}
            >
              {translate("home.galaxy.resetFilters")}
            </Button>
          </p>
        )}
      </section>
      {error && (
        <Notice tone="error" data-testid="galaxy-manager-error">
          {error}
        </Notice>
      )}
    </Dialog>
  );
}

interface CreateGroupFormProps {
  readonly inputRef: React.RefObject<HTMLInputElement | null>;
  readonly galaxy: ProjectGalaxyDocument;
  readonly onCreate: GalaxyManagerProps["onCreateGroup"];
}

function CreateGroupForm({ inputRef, galaxy, onCreate }: CreateGroupFormProps) {
  const [name, setName] = useState("");
  const [error, setError] = useState<MessageKey>();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    const wrong = validateGroupName(name, galaxy) ?? (onCreate(name.trim()) ? undefined : "home.galaxy.changeFailed");
    setError(wrong);
    if (!wrong) setName("");
    inputRef.current?.focus();
  };
  return (
    <form className="galaxy-manager-create" onSubmit={submit}>
      <TextField
        ref={inputRef}
        showLabel
        data-testid="galaxy-group-create-name"
        label={translate("home.galaxy.newName")}
        placeholder={translate("home.galaxy.namePlaceholder")}
        error={error && translate(error)}
        value={name}
        onChange={(event) => {
          setName(event.currentTarget.value);
          setError(undefined);
        }}
      />
      <Button size="l" type="submit" data-testid="galaxy-group-create" disabled={name.trim() === ""}>
        {translate("home.galaxy.create")}
      </Button>
    </form>
  );
}

interface GalaxyGroupRowProps {
  readonly group: ProjectGroup;
  readonly galaxy: ProjectGalaxyDocument;
  readonly memberCount: number;
  readonly onRename: GalaxyManagerProps["onRenameGroup"];
  readonly onDissolve: (id: string) => void;
  readonly onManage: (id: string) => void;
}

function GalaxyGroupRow({ group, galaxy, memberCount, onRename, onDissolve, onManage }: GalaxyGroupRowProps) {
  const { id, name } = group;
  const inputRef = useRef<HTMLInputElement>(null);
  const dissolveRef = useRef<HTMLButtonElement>(null);
  const [text, setText] = useState(name);
  const [shownName, setShownName] = useState(name);
  const [error, setError] = useState<MessageKey>();
  const [isAsking, setAsking] = useState(false);
  if (shownName !== name) {
    setShownName(name);
    setText(name);
  }
  const isChanged = text.trim() !== name;
  const save = () => {
    if (!isChanged) return;
    const wrong = validateGroupName(text, galaxy, id);
    setError(wrong ?? (onRename(id, text.trim()) ? undefined : "home.galaxy.changeFailed"));
    if (wrong) inputRef.current?.focus();
  };
  return (
    <li className="galaxy-manager-group" data-testid={`galaxy-manager-group-${id}`}>
      <div>
        <TextField
          ref={inputRef}
          data-testid={`galaxy-group-name-${id}`}
          label={translate("home.galaxy.renameNamed", { name })}
          error={error && translate(error)}
          value={text}
          onChange={(event) => {
            setText(event.currentTarget.value);
            setError(undefined);
          }}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || isComposingKey(event.nativeEvent)) return;
            event.preventDefault();
            save();
          }}
        />
        <Button
          icon
          tone="quiet"
          data-testid={`galaxy-group-rename-${id}`}
          aria-label={translate("home.galaxy.saveName")}
          tip={translate("home.galaxy.saveName")}
          disabled={!isChanged || text.trim() === ""}
          onClick={save}
        >
          <Check className="i" />
        </Button>
        <span className="muted num">{translate("home.galaxy.membersCount", { n: memberCount })}</span>
        <Button
          ref={dissolveRef}
          tone="quiet"
          data-testid={`galaxy-group-dissolve-${id}`}
          aria-label={translate("home.galaxy.dissolveNamed", { name })}
          aria-expanded={isAsking}
          onClick={() => {
            setAsking(true);
            setError(undefined);
          }}
        >
          {translate("home.galaxy.dissolve")}
        </Button>
        <Button
          tone="quiet"
          data-testid={`galaxy-group-members-${id}`}
          aria-label={translate("home.galaxy.manageMembersNamed", { name })}
          onClick={() => onManage(id)}
        >
          {translate("home.galaxy.manageMembers")}
          <ArrowRight className="i i-s" />
        </Button>
      </div>
      {isAsking && (
        <div className="galaxy-manager-confirm" data-testid={`galaxy-group-confirm-${id}`}>
          <span className="grow">{translate("home.galaxy.dissolveConfirm", { name })}</span>
          <Button
            autoFocus
            size="s"
            data-testid={`galaxy-group-cancel-dissolve-${id}`}
            onClick={() => {
              setAsking(false);
              requestAnimationFrame(() => dissolveRef.current?.focus());
            }}
          >
            {translate("home.galaxy.cancel")}
          </Button>
          <Button
            size="s"
            tone="danger"
            data-testid={`galaxy-group-confirm-dissolve-${id}`}
            onClick={() => onDissolve(id)}
          >
            {translate("home.galaxy.confirmDissolve")}
          </Button>
        </div>
      )}
    </li>
  );
}

interface ProjectRowProps {
  readonly project: ManagedProject;
  readonly galaxy: ProjectGalaxyDocument;
  readonly isInitial: boolean;
  /** The group to which a button adds it. */
  readonly addTo: ProjectGroup | undefined;
  readonly onAssign: (project: string, group: string | undefined) => void;
}

function ProjectRow({ project, galaxy, isInitial, addTo, onAssign }: ProjectRowProps) {
  const { id, label } = project;
  const group = groupOfProject(galaxy, id);
  return (
    <li className="galaxy-manager-project" data-selected={isInitial || undefined}>
      <span className="grow">
        <span className="cut">{label}</span>
        <small className="cut" title={id}>
          {id}
        </small>
        <small className="cut">
          {group
            ? translate("home.galaxy.manualSource", { name: group.name })
            : translate("home.galaxy.automaticSource")}
        </small>
      </span>
      <Select
        data-testid={testID("project-group", id)}
        label={translate("home.galaxy.assignNamed", { name: label })}
        value={group?.id ?? ""}
        options={[
          { value: "", label: translate("home.galaxy.automatic") },
          ...galaxy.groups.map((each) => ({ value: each.id, label: each.name })),
        ]}
        onChange={(value) => onAssign(id, value || undefined)}
      />
      {addTo && (
        <Button
          size="s"
          data-testid={testID("project-add", id)}
          aria-label={translate("home.galaxy.addMemberNamed", { project: label, name: addTo.name })}
          onClick={() => onAssign(id, addTo.id)}
        >
          {translate("home.galaxy.addMember")}
        </Button>
      )}
    </li>
  );
}
