import { Dropdown } from 'antd';
import { type ReactElement, type ReactNode, useState } from 'react';

interface DropdownItem {
  key: string | number;
  label: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
  className?: string;
}

interface DropdownMenuProps<Item extends DropdownItem> {
  items: Item[];
  onItemClick(item: Item): void;
  overlayClassName?: string;
  /** Without this, the menu manages its own state. */
  open?: boolean;
  onOpenChange?(open: boolean): void;
  /** The button that opens the menu. */
  children: ReactElement;
}

/** A small menu under a button. A click on any item closes it. */
export function DropdownMenu<Item extends DropdownItem>(props: DropdownMenuProps<Item>) {
  const { items, onItemClick, overlayClassName, onOpenChange, children } = props;
  const [ownOpen, setOwnOpen] = useState(false);
  const setOpen = (open: boolean) => {
    setOwnOpen(open);
    onOpenChange?.(open);
  };

  return (
    <Dropdown
      autoFocus
      destroyOnHidden
      trigger={['click']}
      placement="bottomRight"
      open={props.open ?? ownOpen}
      onOpenChange={setOpen}
      classNames={{ root: overlayClassName }}
      menu={{
        items: items.map((item) => ({
          key: item.key,
          icon: item.icon,
          className: item.className,
          disabled: item.disabled,
          // The kit reports no click on a disabled item.
          label: item.disabled ? <span onPointerUp={() => setOpen(false)}>{item.label}</span> : item.label,
          onClick: ({ domEvent }) => {
            // Otherwise the Enter key that chose the item would also reach the element that the item focuses.
            domEvent.preventDefault();
            onItemClick(item);
          },
        })),
      }}
    >
      {children}
    </Dropdown>
  );
}
