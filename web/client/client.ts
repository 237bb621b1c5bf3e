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
 * What the client hands to its screens and services. Each names the members it needs:
 * `Pick<Client, 'state' | 'command' | 't'>`. Live members (`state`, `envelope`, everything in
 * `page`) are read through the client each time they are needed, never kept.
 */

export interface CommandOptions {
  entity?: string
  /** Another member who has just proved their PIN on this device. */
  as?: { staffId: string; grant?: string; expiresAt?: number }
  approval?: Approval
  /** By whose word the money came: a manager reads that before they agree. */
  word?: string
  /** The server alone applies the command. */
  serverApplied?: boolean
  /** Money came that its table doesn't owe: the command goes straight into the list of refusals. */
  refused?: { code: string; table?: string | undefined }
  /** Only tries the command, and asks for the approval that it needs: nothing is stored. */
  rehearse?: boolean
  /** The till sends this command by itself: nobody waits for it before the next sale. */
  background?: boolean
  clearStaffDraft?: string
}

export type ScanTaker = (code: string, options: { lenient: boolean }) => boolean

export interface SheetListener {
  /** The field, or a selector that it or an element around it matches. */
  on: string
  run(field: HTMLInputElement, event: Event): unknown
}

export interface SheetEnterListener {
  on: string
  /** True when it did its work there, so that nothing is submitted. */
  run(field: HTMLInputElement): boolean
}

/** What is done while somebody types into a sheet, picks, goes to a field, or ends one with Enter. */
export interface SheetListeners {
  input?: readonly SheetListener[]
  change?: readonly SheetListener[]
  focus?: readonly SheetListener[]
  enter?: readonly SheetEnterListener[]
}

/** What somebody is asked before they leave a sheet. */
export interface LeaveQuestion {
  title: string
  text: string
  leave: string
  stay: string
}

export interface SheetOptions extends SheetListeners {
  /** The sheet's own question before it closes, where something would stay behind. */
  asksToLeave?(): LeaveQuestion | null
  /** The question where somebody typed, if not all of that gets lost. */
  typedToLeave?(): LeaveQuestion
  /** `page` fills a phone; `sheet` rises from the bottom; `dialog` confirms. */
  kind?: 'page' | 'sheet' | 'dialog'
  submit?: string
  /** The money that the submit moves, named on its button. */
  amount?: string
  cancel?: string
  /** The submit is the one action of the screen and spans its foot. */
  cta?: boolean
  danger?: boolean
  /** The submit can't be used as things stand; the sheet says why. */
  disabled?: boolean
  wide?: boolean
  /** `true` where leaving loses nothing. With `choices`, whoever leaves is only asked about what they typed. */
  keeps?: true | 'choices'
  /** People go on in the page beside the sheet: a tap there, or a scan, closes the sheet and counts. */
  aside?: boolean
  footer?: false
  /** Stands before the submit. */
  beside?: Content
  name?: string
  autofocus?: string | true
  /** Others may have changed something: the sheet shows that, or closes. */
  follow?(): void
  /** The sheet is gone from the page, however it was left. */
  closed?(): void
  /** Takes what is scanned while the sheet is open; false when the code was not used. Without it, scans are refused. */
  scan?: ScanTaker
}

export interface NoticeOptions {
  error?: boolean
  action?: { label: string; run: () => unknown }
  duration?: number
}

export type SubmitHandler = (form: HTMLFormElement) => unknown

/** An action gets the element that carries its name in `data-action`, and its argument in `data-id`. */
export type Action = (element: HTMLElement) => unknown
export type ActionTable = Readonly<Record<string, Action>>

export type HiddenKind = 'page' | 'settings' | 'report' | 'device' | 'customers'

export interface Client {
  readonly envelope: Envelope | null
  /** The state of the workspace; asking for it without one is a mistake and throws. */
  readonly state: State
  readonly page: PageMemory

  t(key: TextKey, params?: TextParams): string
  money(amount: number): string

  /** Sends one change of business data: checked, approved where a ceiling is passed, applied here and queued. */
  command<T extends CommandType>(type: T, data: CommandData<T>, options?: CommandOptions): Promise<ClientCommand>
  /** The text shown for any error: of the engine, of the server or of the client. */
  errorText(error: unknown, nameOf?: FieldNames): string

  render(): void
  navigate(view: string, tab?: string): void
  showModal(title: string, body: Content, submit: SubmitHandler | null, options?: SheetOptions): void
  closeModal(): void
  toast(message: string, options?: NoticeOptions): void
  showError(error: unknown): void

  /** Changes the envelope: a function from the latest stored one, a whole replacement, or `null` to erase it. */
  persist(next: NextEnvelope): Promise<void>
  sync(manual?: boolean): Promise<void>
  request: ServerRequest
  networkDown(): boolean
  /** The server has just answered. Else nobody may say yet that this device is online. */
  serverHeard(): boolean

  /** The member who acts, and the role they have in the shop at work. */
  actor(): string
  roleId(): string
  role(): string
  can(permission: PermissionId): boolean
  canView(page: string): boolean
  /** Whether the way this shop works leaves a piece out: a page, a page of the settings, a kind of report. */
  hidden(kind: HiddenKind, id: string): boolean
  homeView(): string

  /** The open shift that sales go into: a cashier sees only their own. */
  currentShift(): Shift | undefined
  /** Where a stored picture is read from; empty without one. */
  mediaSrc(url: string | null | undefined): string

  uid(): string
  /** Now, as an ISO instant. */
  now(): string
}

/** What a screen with sheets needs of the client: each sheet closes again, the page shows the outcome, and a notice says it. */
export type OpensSheets = 'showModal' | 'closeModal' | 'render' | 'toast'
