import { collectionNames } from '../state/collections.ts'
import type { ClientCommand } from '../state/command.ts'

/** Collections that determine prices, in catalogue order. */
export const CATALOG_ENTITIES: readonly string[] = collectionNames('catalog')

/** Commands that change other parts of the catalogue: settings, plugins and tile positions. */
const CATALOGUE_COMMANDS = /^(settings|plugins|catalog)\./

export function changesCatalog({ entity, type }: ClientCommand): boolean {
  return CATALOG_ENTITIES.includes(entity as string) || CATALOGUE_COMMANDS.test(type)
}

/** The version after a change on this device, until the server sends its own. */
export const commandVersion = (command: ClientCommand): string => `command:${command.id}`
export const isLocalVersion = (version: string | undefined): boolean => version?.startsWith('command:') ?? false

/** The shop's version after a change by a till that had another catalogue. */
export const mergedVersion = ({ id }: ClientCommand): string => `${id}:merged`
/** The id of the command that made a version. */
export const commandOfVersion = (version: string): string => version.replace(/^(command|shop):|:merged$/g, '')
