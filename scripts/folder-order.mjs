import { readFileSync } from 'node:fs'
import { posix } from 'node:path'

/** Lists the folders of the rules, each before those that build on it. */
const FOLDER_LIST = 'shared/README.md'
const FOLDER_ROW = /^\| `(\w+)`/gm

/** Tests and their helpers may import from everywhere. */
const RULE_FILES = /^shared\/(?!testing\/)\w+\/.*(?<!\.test)\.ts$/
const IMPORTS = /^(?:import|export) (?!type )[^'"]*'(\.[^']+)'/gm

/** Finds rules that import more than types from a folder that comes later in that list. */
export function findWrongImports(texts) {
  const folders = [...readFileSync(FOLDER_LIST, 'utf8').matchAll(FOLDER_ROW)].map(([, folder]) => folder)
  const folderIndex = (file) => folders.indexOf(file.split('/')[1])
  return texts
    .filter(([file]) => RULE_FILES.test(file))
    .flatMap(([file, text]) => {
      if (folderIndex(file) < 0) return [`${file}: add its folder to ${FOLDER_LIST}, above those that import it.`]
      const imports = [...text.matchAll(IMPORTS)].map(([, path]) => posix.join(posix.dirname(file), path))
      const later = imports.filter((from) => folderIndex(from) > folderIndex(file))
      const advice = 'move what it needs to an earlier folder, or itself to a later one'
      return later.map((from) => `${file}: needs ${from}, whose folder comes later in ${FOLDER_LIST}: ${advice}.`)
    })
}
