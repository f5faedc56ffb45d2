export { Alert, AlertDescription, type AlertProps, AlertTitle, type AlertVariant, alertVariants } from './alert.tsx'
export { Badge, type BadgeProps, type BadgeVariant, badgeVariants } from './badge.tsx'
export { Button, type ButtonProps, type ButtonSize, type ButtonVariant, buttonVariants } from './button.tsx'
export {
  ListPopoverCard,
  SettingRow,
  type SettingRowProps,
  SyncStatusCard,
  type SyncStatusCardProps,
} from './cards.tsx'
export { Checkbox, RadioGroup, RadioGroupItem, Switch, type SwitchProps } from './choices.tsx'
export { cn } from './cn.ts'
export { Collapsible, CollapsibleContent, CollapsibleTrigger } from './collapsible.tsx'
export {
  Combobox,
  ComboboxChip,
  ComboboxChips,
  ComboboxChipsInput,
  ComboboxClear,
  ComboboxCollection,
  ComboboxContent,
  type ComboboxContentProps,
  ComboboxEmpty,
  ComboboxGroup,
  ComboboxInput,
  type ComboboxInputProps,
  ComboboxItem,
  ComboboxLabel,
  ComboboxList,
  ComboboxRow,
  ComboboxTrigger,
  ComboboxValue,
  useComboboxAnchor,
} from './combobox.tsx'
export { ComboboxVirtualList, type ScrollToItem } from './combobox-virtual-list.tsx'
export { ConfirmButton } from './confirm-button.tsx'
export {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
} from './context-menu.tsx'
export {
  Dialog,
  DialogContent,
  DialogContentArea,
  DialogDescription,
  DialogFooter,
  type DialogFooterProps,
  DialogHeader,
  type DialogHeaderProps,
  DialogOverlay,
  DialogPortal,
  DialogTitle,
} from './dialog.tsx'
export {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from './dropdown-menu.tsx'
export {
  Field,
  FieldBox,
  FieldDescription,
  FieldError,
  type FieldErrorProps,
  FieldGroup,
  FieldLabel,
  FieldLegend,
  type FieldLegendProps,
  type FieldProps,
  FieldSet,
  FieldTitle,
  Label,
} from './field.tsx'
export { HoverCard, HoverCardContent, HoverCardTrigger } from './hover-card.tsx'
export { IconButton, type IconButtonProps } from './icon-button.tsx'
export {
  InputGroup,
  InputGroupAddon,
  type InputGroupAddonProps,
  InputGroupButton,
  type InputGroupButtonProps,
  type InputGroupButtonSize,
  inputGroupButtonVariants,
  InputGroupInput,
} from './input-group.tsx'
export { Input, type InputProps, Textarea, type TextareaProps } from './input.tsx'
export { HotkeyKeys, Kbd, KbdGroup, ShortcutHint } from './kbd.tsx'
export {
  EmptyState,
  type EmptyStateProps,
  FailedState,
  type FailedStateProps,
  ListSkeleton,
  type ListSkeletonProps,
} from './list-states.tsx'
export { MicroLabel } from './micro-label.tsx'
export { Popover, PopoverContent, PopoverTrigger } from './popover.tsx'
export { RelativeTime, type RelativeTimeProps } from './relative-time.tsx'
export { ResizableHandle, ResizablePanel, ResizablePanelGroup } from './resizable.tsx'
export { SearchInput } from './search-input.tsx'
export {
  Select,
  SelectContent,
  type SelectContentProps,
  SelectItem,
  SelectScrollDownButton,
  SelectScrollUpButton,
  SelectTrigger,
  type SelectTriggerProps,
  SelectValue,
} from './select.tsx'
export { Separator } from './separator.tsx'
export { Spinner, type SpinnerProps } from './spinner.tsx'
export { type SplitAction, SplitButton, type SplitButtonProps } from './split-button.tsx'
export { parseTimestamp, toCompactLabel } from './timestamps.ts'
export {
  Toggle,
  ToggleGroup,
  ToggleGroupContext,
  ToggleGroupItem,
  type ToggleGroupProps,
  type ToggleProps,
  type ToggleSize,
  type ToggleVariant,
  toggleVariants,
} from './toggle.tsx'
export { Tooltip, TooltipContent, TooltipPlace, TooltipProvider, TooltipTrigger } from './tooltip.tsx'
export { useCopy } from './use-copy.ts'
export { useDebounced } from './use-debounced.ts'
export { useDelayedBoolean } from './use-delayed-boolean.ts'
export { useEnterPick } from './use-enter-pick.ts'
