/*
 * Shows a menu, a dialog, a popover, a toast and an image viewer, each opened from a button in one
 * row. Layers keeps a single open value and mounts the layer it names, so those four exclude one
 * another and share one close callback. ActionsMenu keeps its own open flag instead, which lets it
 * stand both on the page and inside RenameDialog. A rename or delete chosen in either menu travels
 * up through onAction and ends as text in the last-action output.
 */
import { Copy, Ellipsis, Pencil, Trash2 } from "lucide-react";
import { type RefObject, useRef, useState } from "react";
import { Button } from "../../src/ui/Button";
import markGlyph from "../../src/ui/brand/mark-glyph.svg";
import { Select } from "../../src/ui/Choice";
import { CopyButton } from "../../src/ui/CopyButton";
import { Dialog } from "../../src/ui/Dialog";
import { SearchField, TextField } from "../../src/ui/Field";
import { ImageLightbox } from "../../src/ui/ImageLightbox";
import { useListBox } from "../../src/ui/List";
import { Menu, MenuItem, MenuLine } from "../../src/ui/Menu";
import { Popover } from "../../src/ui/Popover";
import { Toast, ToastPlace } from "../../src/ui/Toast";
import { useSay } from "../useSay";

export const title = "Menus, dialogs, popovers";

/**
 * The open flag belongs to each copy, so the menu in the dialog and the one on the page open
 * independently. Items only report a name through onAction; the flag is cleared by the menu's
 * onClose or by pressing the trigger again. The Copy item carries a disabledReason and no
 * onSelect, so it has nothing to report.
 */
function ActionsMenu({ onAction }: { onAction: (name: string) => void }) {
  const say = useSay();
  // Given to both the button and the Menu, so that the menu knows which element opened it.
  const triggerRef = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  return (
    <>
      <Button
        ref={triggerRef}
        icon
        tone="quiet"
        aria-label={say("Actions", "操作")}
        tip={say("Actions", "操作")}
        aria-haspopup="menu"
        aria-expanded={open}
        data-testid="menu-open"
        onClick={() => setOpen(!open)}
      >
        <Ellipsis className="i" />
      </Button>
      {open && (
        <Menu label={say("Actions", "操作")} triggerRef={triggerRef} onClose={() => setOpen(false)}>
          <MenuItem icon={<Pencil className="i" />} onSelect={() => onAction("rename")}>
            {say("Rename", "重命名")}
          </MenuItem>
          <MenuItem icon={<Copy className="i" />} disabledReason={say("Nothing to copy yet", "还没有可复制的内容")}>
            {say("Copy", "复制")}
          </MenuItem>
          <MenuLine />
          <MenuItem icon={<Trash2 className="i" />} danger onSelect={() => onAction("delete")}>
            {say("Delete", "删除")}
          </MenuItem>
        </Menu>
      )}
    </>
  );
}

/**
 * Stacks layers on purpose-built nesting: the menu and the discard dialog are children of the
 * outer Dialog, so closing the outer one unmounts them too. Cancel clears only the inner flag and
 * leaves the outer dialog as it was, including text typed into the name field.
 */
function RenameDialog({ onClose, onAction }: { onClose: () => void; onAction: (name: string) => void }) {
  const say = useSay();
  // Names the text field as the place for initial focus, ahead of the buttons in the dialog.
  const nameRef = useRef<HTMLInputElement>(null);
  // Kept here and not in Layers, whose single open value could not hold two dialogs at once.
  const [inner, setInner] = useState(false);
  return (
    <Dialog
      title={say("Rename conversation", "重命名会话")}
      description={say("The name is only shown to you.", "名称仅对您显示。")}
      initialFocusRef={nameRef}
      onClose={onClose}
      data-testid="dialog"
      actions={
        <>
          <Button data-testid="dialog-inner-open" onClick={() => setInner(true)}>
            {say("Discard…", "放弃…")}
          </Button>
          <Button tone="primary" onClick={onClose}>
            {say("Save", "保存")}
          </Button>
        </>
      }
    >
      <div style={{ display: "flex", gap: 8 }}>
        <TextField
          ref={nameRef}
          label={say("Name", "名称")}
          defaultValue={say("Smooth gauge readings", "平滑水位读数")}
        />
        <ActionsMenu onAction={onAction} />
      </div>
      {inner && (
        <Dialog
          title={say("Discard the changes?", "放弃更改？")}
          onClose={() => setInner(false)}
          hideClose
          width={320}
          data-testid="dialog-inner"
          actions={<Button onClick={() => setInner(false)}>{say("Cancel", "取消")}</Button>}
        />
      )}
    </Dialog>
  );
}

/**
 * Names double as React keys in the list, so they must stay unique.
 */
const MODELS = ["lyra-2", "lyra-2-mini", "vega-1", "altair-3"];

/**
 * Filter and list work together: typing changes query, which narrows found, and useListBox is told
 * the new count. The hook's props are spread on both the search field and the rows, so focus can
 * stay in the field while the list is used.
 */
function ModelPopover({ triggerRef, onClose }: { triggerRef: RefObject<HTMLElement | null>; onClose: () => void }) {
  const say = useSay();
  const [query, setQuery] = useState("");
  const filterRef = useRef<HTMLInputElement>(null);
  // An empty query matches all four names, because every string includes the empty one. "mini"
  // leaves one row, and "Lyra" leaves none, since the match is case-sensitive. Array order is
  // kept.
  const found = MODELS.filter((name) => name.includes(query));
  // The hook deals in positions within found, not in MODELS, so count and the index passed to
  // optionProps must both come from the filtered array. With "vega" typed, index 0 is vega-1
  // although it stands third in MODELS. The query is the resetKey because the same position may
  // mean another model after each keystroke. Choosing a row just closes the popover; the index is
  // not used here.
  const list = useListBox({
    count: found.length,
    onChoose: onClose,
    resetKey: query,
  });
  return (
    <Popover
      label={say("Model", "模型")}
      triggerRef={triggerRef}
      initialFocusRef={filterRef}
      onClose={onClose}
      data-testid="popover"
    >
      <SearchField
        label={say("Filter models", "筛选模型")}
        placeholder={say("Filter models…", "筛选模型…")}
        role="combobox"
        aria-expanded="true"
        ref={filterRef}
        value={query}
        onChange={(event) => setQuery(event.currentTarget.value)}
        {...list.focusProps}
      />
      <div {...list.listProps} role="listbox" aria-label={say("Models", "模型")} style={{ marginTop: 6 }}>
        {found.map((name, index) => (
          <div key={name} className="item" {...list.optionProps(index)}>
            {name}
          </div>
        ))}
      </div>
    </Popover>
  );
}

export default function Layers() {
  const say = useSay();
  // Points at the popover's button and is passed on as triggerRef, so the popover can relate to
  // the element that opened it.
  const popoverRef = useRef<HTMLButtonElement>(null);
  // One value for four layers means that opening one replaces another; undefined means none is
  // open. The popover button toggles, setting undefined when its layer is already shown, while the
  // other three buttons only open.
  const [open, setOpen] = useState<"dialog" | "popover" | "toast" | "image">();
  // Holds the latest menu choice, "rename" or "delete", and stays empty until one is made.
  const [last, setLast] = useState("");
  // Starts on the option that has an icon; its value must equal one of the option values below.
  const [zone, setZone] = useState("utc");
  const close = (): void => setOpen(undefined);
  return (
    <div style={{ display: "flex", flexWrap: "wrap", alignItems: "center", gap: 8, padding: 24 }}>
      <ActionsMenu onAction={setLast} />
      <Button data-testid="dialog-open" onClick={() => setOpen("dialog")}>
        {say("Dialog", "对话框")}
      </Button>
      <Button
        ref={popoverRef}
        data-testid="popover-open"
        aria-expanded={open === "popover"}
        onClick={() => setOpen(open === "popover" ? undefined : "popover")}
      >
        {say("Popover", "浮层")}
      </Button>
      <Button data-testid="toast-open" onClick={() => setOpen("toast")}>
        {say("Toast", "通知")}
      </Button>
      <Button data-testid="image-open" onClick={() => setOpen("image")}>
        {say("Image", "图片")}
      </Button>
      <CopyButton
        text="trace-17"
        label={say("Copy", "复制")}
        copiedLabel={say("Copied", "已复制")}
        failedLabel={say("Copy failed", "复制失败")}
      />
      <Select
        label={say("Time zone", "时区")}
        value={zone}
        onChange={setZone}
        style={{ width: "auto" }}
        data-testid="select"
        options={[
          { value: "local", label: say("Of this computer", "本机时区") },
          { value: "utc", label: "UTC", icon: <Pencil className="i i-s" /> },
          { value: "other", label: say("Another one", "其他"), disabled: true },
        ]}
      />
      <output data-testid="last-action">{last}</output>
      {open === "dialog" && <RenameDialog onClose={close} onAction={setLast} />}
      {open === "popover" && <ModelPopover triggerRef={popoverRef} onClose={close} />}
      {open === "image" && <ImageLightbox src={markGlyph} name="mark-glyph.svg" onClose={close} />}
      {open === "toast" && (
        <ToastPlace>
          <Toast
            action={
              <Button tone="quiet" size="s" onClick={close}>
                {say("Undo", "撤销")}
              </Button>
            }
          >
            {say("Conversation archived", "会话已归档")}
          </Toast>
        </ToastPlace>
      )}
    </div>
  );
}
