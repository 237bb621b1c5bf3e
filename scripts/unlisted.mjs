import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { findWrongImports } from './folder-order.mjs'

const EXPORTS =
  /^(\/\*\*(?:(?!\*\/)[\s\S])*\*\/\n)?export (?:async )?(?:const|function\*?|class|interface|type) ([\w$]+)/gm

/** Strings that name a file, to import it, to load it later, or to open it as a page. */
const FILE_NAMES = /['"]([^'"\n]+\.ts)['"?]/g
/** Tests and their helpers. What only they use counts as unused. */
const TEST_FILES = /\.test\.ts$|^e2e\/|(?:^|\/)(?:testing(?:\/|\.ts$)|test-|fake-)/
const PROGRAM_FILES = /^(?:shared|web|server|dev)\/.*(?<!\.test)\.ts$/
/** Other programs start these, and know their exports only by name. */
const TOOL_FILES = /^(?:dev|scripts)\//

/** A factory ends with the object that it returns: on one line, or with each member on its own. */
const FACTORY = /^export function create\w+[\s\S]*?^}/gm
const RETURNED_OBJECT = /\n {2}return \{( .+ |\n[\s\S]*?\n {2})\}[^\n]*\n\}$/
const NESTED = /\[.*?\]|\(.*?\)|\{.*?\}/g
const MEMBER = /(?:^ |, |\n {4}(?:get )?)([\w$]+)/g

/** By file: the texts of all files that name it. */
function findReaders(texts) {
  const readers = new Map()
  for (const [file, text] of texts) {
    const names = [...text.matchAll(FILE_NAMES)].flatMap(([, name]) => [
      posix.join(posix.dirname(file), name),
      posix.normalize(name.replace(/^\//, '')),
    ])
    for (const name of new Set(names)) readers.set(name, [...(readers.get(name) ?? []), text])
  }
  return readers
}

const countMentions = (text, word) =>
  text.match(new RegExp(`(?<![\\w$])${word.replaceAll('$', '\\$')}(?![\\w$])`, 'g'))?.length ?? 0

/** Finds members that a factory returns, and that neither another file mentions nor the factory itself reads. */
function findUnusedMembers(texts) {
  const files = new Map()
  for (const [file, text] of texts) {
    for (const word of new Set(text.match(/[\w$]+/g))) files.set(word, files.has(word) ? null : file)
  }
  const program = texts.filter(([file]) => PROGRAM_FILES.test(file) && !TEST_FILES.test(file))
  return program.flatMap(([file, text]) =>
    [...text.matchAll(FACTORY)].flatMap(([factory]) => {
      const returned = RETURNED_OBJECT.exec(factory)?.[1].replace(NESTED, '') ?? ''
      const members = [...returned.matchAll(MEMBER)].map(([, name]) => name)
      const isPublic = (name) => new RegExp(`@public\\s+\\*/\\s+(?:(?:async|function|const) )*${name}\\b`).test(text)
      const isRead = (name) => files.get(name) !== file || text.includes(`.${name}`) || isPublic(name)
      return members
        .filter((name) => !isRead(name))
        .map((name) => `${file}: returns ${name}, which no other file uses. Remove it from the returned object.`)
    }),
  )
}

/**
 * Prints unused files and exports, and rules that import from a later folder. Returns true if there are none. Unused code is
 * missing in a list of its kind, or dead. What only tests use is dead too, unless the business's documents name it.
 */
export function checkUnlisted() {
  const { stdout } = spawnSync('git', ['ls-files', '-z', '-co', '--exclude-standard', '*.ts', '*.mjs', '*.html'])
  const paths = String(stdout).split('\0').filter(existsSync)
  const texts = paths.map((file) => [file, readFileSync(file, 'utf8')])
  const allReaders = findReaders(texts)
  const programReaders = findReaders(texts.filter(([file]) => !TEST_FILES.test(file)))
  const faults = texts.flatMap(([file, text]) => {
    const isTool = TOOL_FILES.test(file)
    const importers = (isTool || TEST_FILES.test(file) ? allReaders : programReaders).get(file) ?? []
    const readers = isTool ? texts.flatMap(([path, content]) => (path === file ? [] : content)) : importers
    const isUnused = PROGRAM_FILES.test(file) && !importers.length && !text.includes('@public')
    const unused = [...text.matchAll(EXPORTS)].filter(
      ([, comment = '', name]) =>
        countMentions(text, name) === 1 &&
        !comment.includes('@public') &&
        !readers.some((reader) => countMentions(reader, name)),
    )
    return [
      ...(isUnused ? [`${file}: no file imports it${allReaders.has(file) ? ' but tests' : ''}.`] : []),
      ...unused.map(
        ([, , name]) => `${file}: exports ${name}, which nothing uses. Add it to the list of its kind, or delete it.`,
      ),
    ]
  })
  faults.push(...findUnusedMembers(texts), ...findWrongImports(texts))
  if (faults.length) console.log(faults.join('\n'))
  return faults.length === 0
}
