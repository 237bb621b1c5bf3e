import { approvalVerdict } from '../../shared/access/approvals.ts'
import { decide, storeView } from '../../shared/access/decision.ts'
import { profileDecision } from '../../shared/access/device-profile.ts'
import { staffActor } from '../../shared/access/owner-key.ts'
import { clone } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import { staffRole } from '../../shared/schemas/role-rights.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { hasCommandTrait } from '../../shared/state/command-table.ts'
import type { State } from '../../shared/state/model.ts'
import { freezesPrices } from '../../shared/state/snapshot.ts'
import { KITCHEN_COMMANDS } from '../../shared/tickets/table-work.ts'
import { hasExpectedVersion } from '../../shared/tickets/ticket-guards.ts'
import { isTrainingState, trainingGuard } from '../../shared/training/sandbox.ts'
import { isOwnCommand } from '../../shared/wire/own-words.ts'
import type { ApprovalNeed, AskApproval } from '../access/approval-sheet.ts'
import type { CommandOptions } from '../client/client.ts'
import type { Identity } from '../client/identity.ts'
import { keepSheetOpen } from '../client/on-screen.ts'
import type { PageMemory } from '../client/page-memory.ts'
import { clockFailure, isDayApart } from '../device/clock.ts'
import { stateWithShiftRule } from '../device/drawers.ts'
import type { Apply } from '../device/engine-rules.ts'
import type { Envelope } from '../device/envelope.ts'
import { approvalWithProof } from '../device/pin-crypto.ts'
import { applyAtTill, takesBasket } from '../device/sync/enqueue.ts'
import { MAX_COMMAND_BYTES, type SyncEngine, utf8Size } from '../device/sync/sync.ts'
import { type TextKey, t } from '../i18n.ts'
import { afterPaint, PAINT_DELAY_MS } from '../ui/after-paint.ts'

/** An error for the operator. `needs` lists what a manager may approve. */
class Refusal extends Error {
  readonly code: string | undefined
  readonly needs: unknown

  constructor(key: TextKey, code?: string, needs?: unknown) {
    super(t(key))
    this.code = code
    this.needs = needs
  }
}

interface DispatchDeps {
  page: PageMemory
  envelope(): Envelope | null
  identity: Identity
  enqueue: SyncEngine['enqueue']
  /** Stores a command that this till refuses itself, with the other refusals. */
  keepRefused: SyncEngine['keepRefused']
  apply: Apply
  /** Asks for a manager's PIN if the operator's limits are exceeded. */
  askApproval: AskApproval
  /** Asks for the operator's PIN after their access has expired. */
  signOn(): Promise<void>
  /** Prevents saving the basket while a command that ends it runs. */
  freezeCart(frozen: boolean): void
  receiptPrefix(): string
  sync(manual: boolean): Promise<void>
  online(): boolean
  /** True if neither the server nor another till can be reached. */
  alone(): boolean
  /** Milliseconds by which the device's clock is ahead of the server's. */
  clockError(): number
  uid(): string
  now(): string
}

/**
 * The state with the ticket as this till opened it. After changes by others, the server accepts the sale as it is: only
 * this till can see that a served dish became cheaper, and ask a manager.
 */
function withOpenedTicket(state: State, { currentTicket, ticketLines, ticketVersion }: PageMemory): State {
  const ticket = findById(state.tickets, currentTicket)
  if (!ticket || !ticketLines || !ticketVersion || hasExpectedVersion(ticket, ticketVersion)) return state
  const openedTicket = { ...ticket, lines: [...ticketLines], version: ticketVersion }
  return { ...state, tickets: state.tickets.map((row) => (row === ticket ? openedTicket : row)) }
}

export function createDispatcher(deps: DispatchDeps) {
  const { page, identity } = deps
  const refuse = (key: TextKey): never => {
    throw new Refusal(key)
  }

  /** Checks access before anything is written. The server checks again. */
  function assertAllowed({ type, entity, data, approval, at }: ClientCommand, { as }: CommandOptions): void {
    const envelope = deps.envelope() as Envelope
    const { state, deviceId } = envelope
    const role = (as && staffRole(state, findById(state.staff, as.staffId), page.activeStore)) ?? identity.roleId()
    const input = { role, type, entity, data, actorId: as?.staffId ?? identity.actor() }
    const decision = decide({
      ...input,
      deviceId,
      boundStoreId: identity.boundStore(),
      state: stateWithShiftRule(envelope),
    })
    if (!decision.ok) throw new Refusal(decision.key)
    const profileVerdict = profileDecision(identity.profile(), { type, entity, data, state })
    if (!profileVerdict.ok) throw new Refusal('error.DEVICE_PROFILE_FORBIDDEN', profileVerdict.code)
    const frozenCatalog = freezesPrices(type) ? page.basketCatalog : null
    const verdict = approvalVerdict({
      ...input,
      state: storeView(type === 'sale.complete' ? withOpenedTicket(state, page) : state, page.activeStore),
      catalog: frozenCatalog,
      approval,
      at,
    })
    if (!verdict.ok) throw new Refusal(verdict.key, verdict.code, verdict.needs)
  }

  /** The grant of `as` or of the operator. Null if they have none. */
  function signingGrant(options: CommandOptions) {
    if (options.as) return options.as.grant ? options.as : null
    return page.currentGrant?.staffId === identity.actor() ? page.currentGrant : null
  }

  /** Throws if the command would be refused. Changes nothing. */
  const applyToCopy = (record: ClientCommand) =>
    void applyAtTill(deps.envelope() as Envelope, record, page.basketCatalog, deps.apply)

  /**
   * Throws if the operator lacks a permission. If only a limit is exceeded, asks a manager, and adds the approval to
   * the record.
   */
  async function authorize(record: ClientCommand, options: CommandOptions): Promise<void> {
    try {
      assertAllowed(record, options)
    } catch (error) {
      const { code, needs } = error as Refusal
      // The manager who approved before may lack the right for the rest: ask for one PIN that covers both.
      const needsManager = code === 'APPROVAL_REQUIRED' || (needs && options.approval)
      if (!needsManager || options.as) throw error
      // Don't ask a manager for something that would be refused anyway.
      if (!options.refused && !options.serverApplied) applyToCopy(record)
      const approvals = [needs, options.approval?.actions].flatMap((list) => list ?? []) as ApprovalNeed[]
      record.approval = await deps.askApproval(approvals, { warning: options.word, type: record.type })
      assertAllowed(record, options)
    }
  }

  /** True if the signing grant has expired. Then throws if the clock is wrong, or if nobody can be asked for a PIN. */
  function mustSignOnAgain(options: CommandOptions): boolean {
    const grant = signingGrant(options)
    const now = Date.parse(deps.now())
    // Grants without an expiry belong to a manager who has just entered their PIN.
    if (!grant?.expiresAt || Number(grant.expiresAt) > now) return false
    const error = deps.clockError()
    if (isDayApart(error)) throw clockFailure(now, error)
    if (options.as || options.background) refuse('app.grantExpired')
    return true
  }

  /** The stored form of a command, signed by its author. */
  function createRecord(envelope: Envelope, type: string, data: object, options: CommandOptions): ClientCommand {
    const { entity } = options
    const catalogVersion = page.basketCatalogVersion ?? envelope.catalogVersion
    const record: ClientCommand = {
      id: deps.uid(),
      type,
      data: clone(data) as ClientCommand['data'],
      ...(entity && { entity }),
      actor:
        options.as?.staffId ??
        (type.startsWith('staff.') ? staffActor(envelope.state, identity.actor()) : identity.actor()),
      deviceId: envelope.deviceId,
      at: deps.now(),
      ...(freezesPrices(type) && catalogVersion && { catalogVersion }),
      ...(KITCHEN_COMMANDS.includes(type) && deps.alone() && { unheard: true }),
    }
    const grant = signingGrant(options)
    if (grant?.grant) record.grant = grant.grant
    else if (!envelope.demo && envelope.principal?.kind === 'device') refuse('app.pinRequired')
    return record
  }

  /** Checks a command, puts it into the queue and starts a sync. With `rehearse`, only checks it. */
  async function processCommand(type: string, data: object, options: CommandOptions): Promise<ClientCommand> {
    // Ask for the PIN right here, so that a payment isn't interrupted.
    if (mustSignOnAgain(options)) await deps.signOn()
    const envelope = deps.envelope()
    if (!envelope) return refuse('app.pinRequired')
    if (isOwnCommand(type) && envelope.state.thirdParty) refuse('app.notThere')
    const record = createRecord(envelope, type, data, options)
    if (isTrainingState(envelope.state)) trainingGuard(envelope.state, type, record.data)
    if (options.approval) record.approval = options.approval
    if (options.serverApplied && (envelope.demo || !deps.online())) refuse('app.needsServer')
    await authorize(record, options)
    if (options.rehearse) {
      applyToCopy(record)
      return record
    }
    if (record.approval) record.approval = await approvalWithProof(record, record.approval)
    if (utf8Size(record) > MAX_COMMAND_BYTES) refuse('app.tooLarge')
    if (options.refused) {
      await deps.keepRefused(record, options.refused)
      return record
    }

    const hasNumber = type === 'sale.complete' && record.data.number !== undefined
    const endsBasket = hasCommandTrait(type, 'endsBasket')
    await deps.enqueue(record, {
      snapshot: freezesPrices(type) ? page.basketCatalog : null,
      serverApplied: options.serverApplied === true,
      clearCart: endsBasket,
      ...(endsBasket && {
        basket: { basket: [...page.basket], ticketLines: page.ticketLines, ordering: page.ordering },
      }),
      draftKey: options.clearStaffDraft ?? null,
      receiptPrefix: hasNumber ? deps.receiptPrefix() : null,
    })
    // Redraw before syncing.
    if (!envelope.demo) afterPaint(() => deps.sync(false), PAINT_DELAY_MS)
    return record
  }

  /** Runs one command at a time. Nothing is written if it is refused. */
  async function command(type: string, data: object, options: CommandOptions = {}): Promise<ClientCommand> {
    if (options.background) return processCommand(type, data, options)
    if (page.busy) refuse('app.busy')
    // Commands about other tickets don't end this basket.
    const endsBasket = !options.rehearse && hasCommandTrait(type, 'endsBasket') && takesBasket(type, data, page)
    if (endsBasket) deps.freezeCart(true)
    try {
      return await keepSheetOpen(page, () => processCommand(type, data, options))
    } catch (error) {
      if (endsBasket) deps.freezeCart(false)
      throw error
    }
  }

  return { command }
}
