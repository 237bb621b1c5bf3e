import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { Client } from '../../client/client.ts'
import type { AppAnswer } from './bridge.ts'
import type { Hardware } from './hardware.ts'

/** What the printers of this device can do, and the cash drawer that hangs on one of them. */

export interface PrinterProfile {
  id: string
  name?: string
  transport?: string
  type?: string
  config?: PlainObject
  capabilities?: PlainObject
}

/** Whose money opens the drawer without being asked for. */
export type DrawerMoney = 'sale' | 'refund'

export interface DrawerOrder {
  origin: DrawerMoney
  refId: string
  label?: string
  destination?: string
  /** By itself after a payment: only where the printer says that it has a drawer. */
  auto?: boolean
  /** Notes the opening in the books. */
  record(): Promise<unknown>
}

type DrawerAnswer = AppAnswer & { skipped?: 'no_bridge' | 'not_declared' | 'duplicate' }

const DEFAULT = 'default'
const NOTED = ['DRAWER_ALREADY_OPENED', 'DRAWER_OPENING_EXISTS']

export const isProfile = (value: unknown): value is PrinterProfile =>
  isPlainObject(value) && typeof value.id === 'string'

export function createPrinters(
  { t }: Pick<Client, 't'>,
  { available, ask, causeText, submit, profileFor }: Hardware,
  offers: (operation: string) => boolean,
) {
  let lastProfiles: readonly PrinterProfile[] = []

  function capabilities(): AppAnswer {
    if (available()) return { ...ask('hardwareCapabilities'), bridge: true }
    const system = typeof globalThis.print === 'function'
    return { ok: true, bridge: false, version: 0, transports: { system }, profiles: [], note: 'browser' }
  }

  /** The last good list stays while the app refuses. */
  function profiles(): readonly PrinterProfile[] {
    if (!available()) return []
    const answer = ask('hardwareProfiles')
    if (answer.ok !== false && Array.isArray(answer.profiles)) lastProfiles = answer.profiles.filter(isProfile)
    return lastProfiles
  }

  /** What nobody declared is unknown, never assumed. @public */
  function capabilityOf(key: string, destination = 'cashier'): unknown {
    if (!available()) return 'unsupported'
    const listed = profiles()
    const find = (id: string) => listed.find((profile) => profile.id === id)
    return (find(profileFor(destination)) ?? find(DEFAULT))?.capabilities?.[key] ?? 'unknown'
  }

  /** A queued job names no printer, so label stock of another width has a profile of its own. */
  function labelProfile(widthDots: number, cut: boolean): string {
    const main = profiles().find(({ id }) => id === DEFAULT)
    if (!main) return DEFAULT
    const { name = DEFAULT, config = {} } = main
    if (Number(config.widthDots) === widthDots && (config.cut !== false) === cut) return DEFAULT
    const id = `labels-${widthDots}${cut ? '' : '-nocut'}`
    const title = `${name} · ${widthDots}${cut ? '' : ' · no cut'}`
    const profile = { id, name: title, config: { ...config, widthDots, cut } }
    return ask('hardwareSaveProfile', JSON.stringify(profile)).ok === false ? DEFAULT : id
  }

  /** One opening for each payment: its fixed id makes a second order for it a duplicate. */
  async function openDrawerFor(order: DrawerOrder): Promise<DrawerAnswer> {
    const { origin, refId, label = '', destination = 'cashier', auto = true, record } = order
    if (!available()) return { skipped: 'no_bridge' }
    if (auto && capabilityOf('drawerKick', destination) !== 'declared') return { skipped: 'not_declared' }
    const id = `${origin}.${refId}`
    const answer = await submit({
      kind: 'drawer',
      id,
      requestId: `drawer.${id}`,
      operation: 'drawer.open',
      documentKind: 'drawer',
      label,
      destination,
      payload: { origin, refId },
    })
    if (answer.duplicate) return { ...answer, skipped: 'duplicate' }
    try {
      await record()
    } catch (error) {
      if (!NOTED.includes((error as { code?: string }).code ?? '')) throw error
    }
    return answer
  }

  function scannerConfig(): AppAnswer {
    const offered = available() && offers('hardwareScannerConfig')
    return offered ? ask('hardwareScannerConfig') : { ok: true, scanner: null }
  }

  function saveScanner(config: object): AppAnswer {
    if (!available() || !offers('hardwareSaveScanner')) throw new Error(t('hw.noBridge'))
    const answer = ask('hardwareSaveScanner', JSON.stringify(config))
    if (answer.ok === false) throw new Error(causeText(answer.code, answer.error))
    return answer
  }

  return { capabilities, capabilityOf, profiles, labelProfile, openDrawerFor, scannerConfig, saveScanner }
}

export type Printers = ReturnType<typeof createPrinters>
