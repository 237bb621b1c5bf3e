import type { Shift } from '../../shared/cash/rows.ts'
import type { CommandData, CommandType } from '../../shared/engine/commands.ts'
import type { PermissionId } from '../../shared/schemas/permissions.ts'
import type { Approval, ClientCommand } from '../../shared/state/command.ts'
import type { State } from '../../shared/state/model.ts'
import type { Envelope } from '../device/envelope.ts'
import type { NextEnvelope } from '../device/store/writes.ts'
import type { ServerRequest } from '../device/transport.ts'
import type { TextKey, TextParams } from '../i18n.ts'
import type { Content } from '../ui/html.ts'
import type { PageMemory } from './page-memory.ts'
import type { FieldNames } from './refusal-words.ts'

/**
 * The client, as its screens and services see it. Each names the members it needs, such as `Pick<Client, 'state' |
 * 't'>`. Read live members (`state`, `envelope`, everything in `page`) through the client each time, and never keep
 * them.
 */

export interface CommandOptions {
  entity?: string
  /** Another member, who has just entered their PIN on this device. */
  as?: { staffId: string; grant?: string; expiresAt?: number }
  approval?: Approval
  /** Says who confirmed that the money came. The approving manager reads it. */
  word?: string
  /** The server alone applies the command. */
  serverApplied?: boolean
  /** Puts the command straight into the list of refusals: money was received that the table doesn't owe. */
  refused?: { code: string; table?: string | undefined }
  /** Tries the command and asks for the approvals it needs, but stores nothing. */
  rehearse?: boolean
  /** Sent by the till itself: the next sale doesn't wait for it. */
  background?: boolean
  clearStaffDraft?: string
}

export type ScanHandler = (code: string, options: { lenient: boolean }) => boolean

export interface SheetListener {
  /** Selector for the field or an element around it. */
  on: string
  run(field: HTMLInputElement, event: Event): unknown
}

export interface SheetEnterListener {
  on: string
  /** Returns true if it handled the key, so that the form isn't submitted. */
  run(field: HTMLInputElement): boolean
}

/** Listeners for the fields of a sheet: typing, choosing, focus and the Enter key. */
export interface SheetListeners {
  input?: readonly SheetListener[]
  change?: readonly SheetListener[]
  focus?: readonly SheetListener[]
  enter?: readonly SheetEnterListener[]
}

/** The question before a sheet closes. */
export interface LeaveQuestion {
  title: string
  text: string
  leave: string
  stay: string
}

export interface SheetOptions extends SheetListeners {
  /** Asks before the sheet closes if something would be left unfinished, such as a payment. */
  leaveQuestion?(): LeaveQuestion | null
  /** Replaces the usual question after typing, if not everything would be lost. */
  typedLeaveQuestion?(): LeaveQuestion
  /** `page` fills a phone; `sheet` rises from the bottom; `dialog` confirms. */
  kind?: 'page' | 'sheet' | 'dialog'
  submit?: string
  /** The amount that the submit button shows. */
  amount?: string
  cancel?: string
  /** The submit button fills the sheet's foot. */
  cta?: boolean
  danger?: boolean
  /** Disables the submit button. The sheet has to say why. */
  disabled?: boolean
  wide?: boolean
  /** Closes without a question: always (`true`), or unless somebody typed text (`choices`). */
  safeToLeave?: true | 'choices'
  /** Only the last step saves: until then, everything that was typed counts as unsaved. */
  hasSteps?: true
  /** The page beside the sheet stays usable: a tap or a scan there closes the sheet. */
  nonModal?: boolean
  footer?: false
  /** Shown before the submit button. */
  footerContent?: Content
  name?: string
  autofocus?: string | true
  /** Updates or closes the sheet after a sync. */
  onSync?(): void
  /** Runs after the sheet closed, however that happened. */
  onClose?(): void
  /** Handles scans while the sheet is open, and returns false for unknown codes. Without it, scans are refused. */
  scan?: ScanHandler
}

export interface NoticeOptions {
  error?: boolean
  /** The text of an earlier notice that isn't true any more. */
  replaces?: string
  action?: { label: string; run: () => unknown }
  duration?: number
}

export type SubmitHandler = (form: HTMLFormElement) => unknown

/** Gets the element with the action's name in `data-action` and its argument in `data-id`. */
export type Action = (element: HTMLElement) => unknown
export type ActionTable = Readonly<Record<string, Action>>

export type HiddenKind = 'page' | 'settings' | 'report' | 'device' | 'customers'

export interface Client {
  readonly envelope: Envelope | null
  /** Throws if no workspace is open. */
  readonly state: State
  readonly page: PageMemory

  t(key: TextKey, params?: TextParams): string
  money(amount: number): string

  /**
   * Sends one change of business data: checks it, asks for approval if a limit is passed, applies it here and queues
   * it.
   */
  command<T extends CommandType>(type: T, data: CommandData<T>, options?: CommandOptions): Promise<ClientCommand>
  /** The message for an error of the engine, the server or the client. */
  errorText(error: unknown, fieldName?: FieldNames): string

  render(): void
  navigate(view: string, tab?: string): void
  showModal(title: string, body: Content, submit: SubmitHandler | null, options?: SheetOptions): void
  closeModal(): void
  toast(message: string, options?: NoticeOptions): void
  showError(error: unknown): void

  /** Stores the envelope: a function of the latest stored one, a replacement, or `null` to erase it. */
  persist(next: NextEnvelope): Promise<void>
  sync(manual?: boolean): Promise<void>
  request: ServerRequest
  networkDown(): boolean
  /** True if the server answered recently. If false, it may still be reachable. */
  isServerOnline(): boolean

  /** Id of the acting member, and their role in the current shop. */
  actor(): string
  roleId(): string
  role(): string
  can(permission: PermissionId): boolean
  canView(page: string): boolean
  /** True if this shop's way of working leaves out a page, a settings page or a kind of report. */
  hidden(kind: HiddenKind, id: string): boolean
  homeView(): string

  /** The open shift that sales are booked in. Cashiers see only their own. */
  currentShift(): Shift | undefined
  /** Address of a stored picture, or an empty string. */
  mediaSrc(url: string | null | undefined): string

  uid(): string
  /** The current time in ISO format. */
  now(): string
}

/** The members that a screen with sheets needs. */
export type OpensSheets = 'showModal' | 'closeModal' | 'render' | 'toast'
