import { collectionNames } from '../state/collections.ts'
import type { ClientCommand } from '../state/command.ts'

/** The collections that a basket is priced with, in catalogue order. */
export const CATALOG_ENTITIES: readonly string[] = collectionNames('catalog')

/** What else a frozen catalogue holds: the settings, the plugins that are on, and the places of the tiles. */
const KINDS = /^(settings|plugins|catalog)\./

export function changesCatalog({ entity, type }: ClientCommand): boolean {
  return CATALOG_ENTITIES.includes(entity as string) || KINDS.test(type)
}

/** A version of this device's own, until the server names the catalogue that holds the change. */
export const commandVersion = (command: ClientCommand): string => `command:${command.id}`
export const isOwnVersion = (version: string | undefined): boolean => version?.startsWith('command:') ?? false

/** The shop's own catalogue after a change whose till saw another. */
export const mergedVersion = ({ id }: ClientCommand): string => `${id}:merged`
/** The change after which a catalogue is named, whoever names it. */
export const changeNamed = (version: string): string => version.replace(/^(command|shop):|:merged$/g, '')
