import { applyCommand } from '../shared/engine/apply.ts'
import { roleList } from '../shared/schemas/role-rights.ts'
import type { ClientCommand } from '../shared/state/command.ts'
import type { State } from '../shared/state/model.ts'
import { applyWithCatalog, buildCatalogSnapshot, freezesPrices, pricingState } from '../shared/state/snapshot.ts'
import { changesCatalog, mergedVersion } from '../shared/wire/catalogue-changes.ts'
import { trimmedText } from './call.ts'
import { type Catalogue, type CatalogueRow, createCatalogues } from './catalogues.ts'

/** Finds the catalogue that a sale was priced with. A version is named after the command that made it. */

const FIRST_VERSION = 'start'

/**
 * The version that a command names. Until a till learns the server's version, it sends `command:<id>` of its own
 * change.
 */
const namedVersion = ({ catalogVersion }: ClientCommand) => trimmedText(catalogVersion).replace(/^(command|shop):/, '')

/** `savedRows` are the versions of an existing shop. */
export function createCatalogueVersions(firstState: State, savedRows?: readonly CatalogueRow[]) {
  const catalogues = createCatalogues(savedRows)
  let current = savedRows?.at(-1)?.version ?? FIRST_VERSION
  if (!savedRows) setCurrent(FIRST_VERSION, firstState)

  /** Saves the state's catalogue, which is the current one from now on. */
  function setCurrent(version: string, state: State): void {
    catalogues.add(version, { snapshot: buildCatalogSnapshot(state), caps: roleList(state) })
    current = version
  }

  /**
   * The catalogue that a sale or an order was priced with. Undefined for other commands, and if the version is unknown.
   */
  const catalogueFor = (command: ClientCommand): Catalogue | undefined =>
    freezesPrices(command.type) ? catalogues.get(namedVersion(command)) : undefined

  /**
   * Saves the catalogue if a command changed it, or a role. If the till hadn't seen all earlier changes, it sells at
   * prices that the shop never had. Its version is then named after the command, and the shop's own gets another name.
   */
  function addChange(command: ClientCommand, before: State, state: State): void {
    if (!changesCatalog(command) && command.entity !== 'roles') return
    const base = namedVersion(command)
    const isMerged = base !== '' && base !== current
    const tillCatalogue = isMerged && catalogues.get(base)
    if (tillCatalogue) {
      try {
        // The shared audit log already has this command, and would refuse it a second time.
        const priced = { ...pricingState(before, tillCatalogue.snapshot), audit: [] }
        const snapshot = buildCatalogSnapshot(applyWithCatalog(priced, command, null, applyCommand))
        catalogues.add(command.id, { snapshot, caps: tillCatalogue.caps })
      } catch {
        // Sales with this version are refused, and sent again if they cost the same today.
      }
    }
    setCurrent(isMerged ? mergedVersion(command) : command.id, state)
  }

  return { current: () => current, catalogueFor, addChange, rows: catalogues.rows, readAhead: catalogues.readAhead }
}
