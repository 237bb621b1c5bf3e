import { approvalVerdict } from '../../shared/access/approvals.ts'
import { decide, storeView } from '../../shared/access/decision.ts'
import { profileDecision } from '../../shared/access/device-profile.ts'
import { staffActor } from '../../shared/access/owner-key.ts'
import { clone } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import { staffRole } from '../../shared/schemas/role-rights.ts'
import type { Approval, ClientCommand } from '../../shared/state/command.ts'
import { commandIs } from '../../shared/state/command-table.ts'
import type { State } from '../../shared/state/model.ts'
import { freezesPrices } from '../../shared/state/snapshot.ts'
import { SEND_COMMANDS } from '../../shared/tickets/table-work.ts'
import { isVersion } from '../../shared/tickets/ticket-guards.ts'
import { isTrainingState, trainingGuard } from '../../shared/training/sandbox.ts'
import { isOwnCommand } from '../../shared/wire/own-words.ts'
import type { CommandOptions } from '../client/client.ts'
import type { Identity } from '../client/identity.ts'
import { keepSheetOpen } from '../client/on-screen.ts'
import type { PageMemory } from '../client/page-memory.ts'
import { clockFailure, isClockWrong } from '../device/clock.ts'
import { drawerRules } from '../device/drawers.ts'
import type { Apply } from '../device/engine-rules.ts'
import { type Envelope, isOwnServer } from '../device/envelope.ts'
import { approvalFor } from '../device/pin-crypto.ts'
import { applyCommand, takesBasket } from '../device/sync/enqueue.ts'
import { MAX_COMMAND_BYTES, type SyncEngine, utf8Size } from '../device/sync/sync.ts'
import { type TextKey, t } from '../i18n.ts'
import { ON_GLASS, onceSeen } from '../ui/after-drawing.ts'

/** A refusal in words the operator can act on; `needs` tells what a manager may approve. */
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
  /** Puts what this till refuses by itself into the list of refusals. */
  keepRefused: SyncEngine['keepRefused']
  apply: Apply
  /** Asks a manager's PIN for what passes the operator's ceilings. */
  askApproval(needs: unknown, author?: string, word?: string): Promise<Approval>
  /** Asks the operator's PIN, where their access has run out. */
  signOn(): Promise<void>
  /** Stops or allows saving the basket while a command that ends it runs. */
  freezeCart(frozen: boolean): void
  receiptPrefix(): string
  sync(manual: boolean): Promise<void>
  online(): boolean
  /** Neither the server nor another till hears of this device's work now. */
  alone(): boolean
  /** By how much the device's clock is ahead of the server's. */
  clockError(): number
  uid(): string
  now(): string
}

/**
 * The shop with the table at hand as this till opened it. Where others have ordered there since, the shop takes a sale as it is:
 * only this till sees that a served dish became cheaper, and asks a manager.
 */
function asOpened(state: State, { currentTicket, ticketLines, ticketVersion }: PageMemory): State {
  const ticket = findById(state.tickets, currentTicket)
  if (!ticket || !ticketLines || !ticketVersion || isVersion(ticket, ticketVersion)) return state
  const opened = { ...ticket, lines: [...ticketLines], version: ticketVersion }
  return { ...state, tickets: state.tickets.map((row) => (row === ticket ? opened : row)) }
}

export function createDispatcher(deps: DispatchDeps) {
  const { page, identity } = deps
  const refuse = (key: TextKey): never => {
    throw new Refusal(key)
  }

  /** The client half of the access rules: early, before anything is written. The server decides again. */
  function assertAllowed({ type, entity, data, approval, at }: ClientCommand, { as }: CommandOptions): void {
    const envelope = deps.envelope() as Envelope
    const { state, deviceId } = envelope
    const role = (as && staffRole(state, findById(state.staff, as.staffId), page.activeStore)) ?? identity.roleId()
    const input = { role, type, entity, data, actorId: as?.staffId ?? identity.actor() }
    const decision = decide({ ...input, deviceId, boundStoreId: identity.boundStore(), state: drawerRules(envelope) })
    if (!decision.ok) throw new Refusal(decision.key)
    const fits = profileDecision(identity.profile(), { type, entity, data, state })
    if (!fits.ok) throw new Refusal('error.DEVICE_PROFILE_FORBIDDEN', fits.code)
    const priced = freezesPrices(type) ? page.basketCatalog : null
    const verdict = approvalVerdict({
      ...input,
      state: storeView(type === 'sale.complete' ? asOpened(state, page) : state, page.activeStore),
      catalog: priced,
      approval,
      at,
    })
    if (!verdict.ok) throw new Refusal(verdict.key, verdict.code, verdict.needs)
  }

  function signer(options: CommandOptions) {
    if (options.as) return options.as.grant ? options.as : null
    return page.currentGrant?.staffId === identity.actor() ? page.currentGrant : null
  }

  /** Does it to a copy of the shop alone: throws what this till would refuse in any case. */
  const tryHere = (record: ClientCommand) =>
    void applyCommand(deps.envelope() as Envelope, record, page.basketCatalog, deps.apply)

  /** Refuses what the operator may not do; what only passes a ceiling of theirs goes on with a manager's approval. */
  async function authorize(record: ClientCommand, options: CommandOptions): Promise<void> {
    try {
      assertAllowed(record, options)
    } catch (error) {
      const { code, needs } = error as Refusal
      // Whoever approved a part before may lack the right for the rest: one PIN then covers both.
      const asks = code === 'APPROVAL_REQUIRED' || (needs && options.approval)
      if (!asks || options.as) throw error
      // A manager only agrees to what can be done then.
      if (!options.refused && !options.serverApplied) tryHere(record)
      const asked = [needs, options.approval?.actions].flatMap((list) => list ?? [])
      record.approval = await deps.askApproval(asked, undefined, options.word)
      assertAllowed(record, options)
    }
  }

  function hasExpired(options: CommandOptions): boolean {
    const [grant, now] = [signer(options), Date.parse(deps.now())]
    // A grant without an expiry is that of a manager who has just typed their PIN.
    if (!grant?.expiresAt || Number(grant.expiresAt) > now) return false
    const error = deps.clockError()
    if (isClockWrong(error)) throw clockFailure(now, error)
    if (options.as || options.background) refuse('app.grantExpired')
    return true
  }

  /** The command as it is kept, in the name of whoever gives it. */
  function signed(envelope: Envelope, type: string, data: object, options: CommandOptions): ClientCommand {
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
      ...(SEND_COMMANDS.includes(type) && deps.alone() && { unheard: true }),
    }
    const grant = signer(options)
    if (grant?.grant) record.grant = grant.grant
    else if (!envelope.demo && envelope.principal?.kind === 'device') refuse('app.pinRequired')
    return record
  }

  async function send(type: string, data: object, options: CommandOptions): Promise<ClientCommand> {
    // The PIN is asked for here: nobody leaves a guest's money on the counter to sign in.
    if (hasExpired(options)) await deps.signOn()
    const envelope = deps.envelope()
    if (!envelope) return refuse('app.pinRequired')
    if (isOwnCommand(type) && !isOwnServer(envelope)) refuse('app.notThere')
    const record = signed(envelope, type, data, options)
    if (isTrainingState(envelope.state)) trainingGuard(envelope.state, type, record.data)
    if (options.approval) record.approval = options.approval
    if (options.serverApplied && (envelope.demo || !deps.online())) refuse('app.needsServer')
    await authorize(record, options)
    if (options.rehearse) {
      tryHere(record)
      return record
    }
    if (record.approval) record.approval = await approvalFor(record, record.approval)
    if (utf8Size(record) > MAX_COMMAND_BYTES) refuse('app.tooLarge')
    if (options.refused) {
      await deps.keepRefused(record, options.refused)
      return record
    }

    const numbered = type === 'sale.complete' && record.data.number !== undefined
    const endsBasket = commandIs(type, 'endsBasket')
    await deps.enqueue(record, {
      snapshot: freezesPrices(type) ? page.basketCatalog : null,
      serverApplied: options.serverApplied === true,
      clearCart: endsBasket,
      ...(endsBasket && {
        basket: { basket: [...page.basket], ticketLines: page.ticketLines, ordering: page.ordering },
      }),
      draftKey: options.clearStaffDraft ?? null,
      receiptPrefix: numbered ? deps.receiptPrefix() : null,
    })
    // The screen shows first what the command changed: the sync waits for that.
    if (!envelope.demo) onceSeen(() => deps.sync(false), ON_GLASS)
    return record
  }

  /** The operator makes one change at a time; nothing is written when it is refused. */
  async function command(type: string, data: object, options: CommandOptions = {}): Promise<ClientCommand> {
    if (options.background) return send(type, data, options)
    if (page.busy) refuse('app.busy')
    // A command about another table leaves this basket as it is, and its copy is still saved.
    const endsBasket = !options.rehearse && commandIs(type, 'endsBasket') && takesBasket(type, data, page)
    if (endsBasket) deps.freezeCart(true)
    try {
      return await keepSheetOpen(page, () => send(type, data, options))
    } catch (error) {
      if (endsBasket) deps.freezeCart(false)
      throw error
    }
  }

  return { command }
}
