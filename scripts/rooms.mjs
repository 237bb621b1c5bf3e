import { readFileSync } from 'node:fs'
import { posix } from 'node:path'

/** It lists the folders of the rules, each before those that build on it. */
const ORDER = 'shared/README.md'
const FOLDER = /^\| `(\w+)`/gm

/** Tests may take from everywhere, and so may what serves them. */
const RULES = /^shared\/(?!testing\/)\w+\/.*(?<!\.test)\.ts$/
const TAKEN = /^(?:import|export) (?!type )[^'"]*'(\.[^']+)'/gm

/** Names rules that take more than types from a folder that comes later in that list. */
export function outOfOrder(texts) {
  const folders = [...readFileSync(ORDER, 'utf8').matchAll(FOLDER)].map(([, folder]) => folder)
  const placeOf = (file) => folders.indexOf(file.split('/')[1])
  return texts
    .filter(([file]) => RULES.test(file))
    .flatMap(([file, text]) => {
      if (placeOf(file) < 0) return [`${file}: name its folder in ${ORDER}, before those that build on it.`]
      const taken = [...text.matchAll(TAKEN)].map(([, path]) => posix.join(posix.dirname(file), path))
      const later = taken.filter((from) => placeOf(from) > placeOf(file))
      const advice = 'move what it needs to an earlier folder, or itself to a later one'
      return later.map((from) => `${file}: needs ${from}, whose folder comes later in ${ORDER}: ${advice}.`)
    })
}
