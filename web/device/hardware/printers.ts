import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { Client } from '../../client/client.ts'
import type { AppAnswer } from './bridge.ts'
import type { Hardware } from './hardware.ts'

/** Reads what this device's printers can do, and opens the cash drawer at one of them. */

export interface PrinterProfile {
  id: string
  name?: string
  transport?: string
  type?: string
  config?: PlainObject
  capabilities?: PlainObject
}

/** Payments that open the drawer automatically. */
export type DrawerMoney = 'sale' | 'refund'

export interface DrawerOrder {
  origin: DrawerMoney
  refId: string
  label?: string
  destination?: string
  /** Opens automatically, and only if the printer reports a drawer. */
  auto?: boolean
  /** Records the opening. */
  record(): Promise<unknown>
}

type DrawerAnswer = AppAnswer & { skipped?: 'no_bridge' | 'not_declared' | 'duplicate' }

const DEFAULT_ID = 'default'
const RECORDED_CODES = ['DRAWER_ALREADY_OPENED', 'DRAWER_OPENING_EXISTS']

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

  /** Returns the last valid list if the app refuses. */
  function profiles(): readonly PrinterProfile[] {
    if (!available()) return []
    const answer = ask('hardwareProfiles')
    if (answer.ok !== false && Array.isArray(answer.profiles)) lastProfiles = answer.profiles.filter(isProfile)
    return lastProfiles
  }

  /**
   * Returns `unknown` if the printer doesn't report the capability, and `unsupported` without the app's print queue.
   * @public
   */
  function capabilityOf(key: string, destination = 'cashier'): unknown {
    if (!available()) return 'unsupported'
    const profileList = profiles()
    const findProfile = (id: string) => profileList.find((profile) => profile.id === id)
    return (findProfile(profileFor(destination)) ?? findProfile(DEFAULT_ID))?.capabilities?.[key] ?? 'unknown'
  }

  /**
   * Returns the profile for labels of this width, and saves it in the app if it isn't the printer's own: jobs name a
   * profile and not a printer.
   */
  function labelProfile(widthDots: number, cut: boolean): string {
    const main = profiles().find(({ id }) => id === DEFAULT_ID)
    if (!main) return DEFAULT_ID
    const { name = DEFAULT_ID, config = {} } = main
    if (Number(config.widthDots) === widthDots && (config.cut !== false) === cut) return DEFAULT_ID
    const id = `labels-${widthDots}${cut ? '' : '-nocut'}`
    const title = `${name} · ${widthDots}${cut ? '' : ' · no cut'}`
    const profile = { id, name: title, config: { ...config, widthDots, cut } }
    return ask('hardwareSaveProfile', JSON.stringify(profile)).ok === false ? DEFAULT_ID : id
  }

  /** Opens the drawer once per payment, whose id makes a repeated order a duplicate. */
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
      if (!RECORDED_CODES.includes((error as { code?: string }).code ?? '')) throw error
    }
    return answer
  }

  /** The `scanner` is null on a device without a built-in one. */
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
