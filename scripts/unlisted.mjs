import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'

const OFFERED =
  /^(\/\*\*(?:(?!\*\/)[\s\S])*\*\/\n)?export (?:async )?(?:const|function\*?|class|interface|type) ([\w$]+)/gm

/** Texts that name a file: what imports it, loads it later, or opens it as a page. */
const NAMED = /['"]([^'"\n]+\.ts)['"?]/g
/** Tests, and what serves them alone: they keep nothing alive that the shop doesn't use. */
const FOR_TESTS = /\.test\.ts$|^e2e\/|(?:^|\/)(?:testing(?:\/|\.ts$)|test-|fake-)/
const PROGRAM = /^(?:shared|web|server|dev)\/.*(?<!\.test)\.ts$/

/** The files that some texts name, and how often each word stands in them. */
function readBy(texts) {
  const [files, words] = [new Set(), new Map()]
  for (const [file, text] of texts) {
    for (const [, name] of text.matchAll(NAMED)) {
      files.add(posix.join(posix.dirname(file), name)).add(posix.normalize(name.replace(/^\//, '')))
    }
    for (const [word] of text.matchAll(/[\w$]+/g)) words.set(word, (words.get(word) ?? 0) + 1)
  }
  return { files, words }
}

/**
 * Names files, and what they offer, that nothing else mentions: they were forgotten where their kind is listed, or are dead.
 * What only tests use is dead too, unless the business's documents name it.
 */
export function allListed() {
  const { stdout } = spawnSync('git', ['ls-files', '-z', '-co', '--exclude-standard', '*.ts', '*.mjs', '*.html'])
  const paths = String(stdout).split('\0').filter(existsSync)
  const texts = paths.map((file) => [file, readFileSync(file, 'utf8')])
  const byAny = readBy(texts)
  const byProgram = readBy(texts.filter(([file]) => !FOR_TESTS.test(file)))
  const forgotten = texts.flatMap(([file, text]) => {
    const { files, words } = FOR_TESTS.test(file) || file.startsWith('dev/') ? byAny : byProgram
    const isAlone = PROGRAM.test(file) && !files.has(file) && !text.includes('@public')
    const unused = [...text.matchAll(OFFERED)].filter(
      ([, comment = '', name]) => words.get(name) === 1 && !comment.includes('@public'),
    )
    return [
      ...(isAlone ? [`${file}: no file imports it${byAny.files.has(file) ? ' but tests' : ''}.`] : []),
      ...unused.map(([, , name]) => `${file}: nobody uses ${name}. Name it where its kind is listed, or delete it.`),
    ]
  })
  if (forgotten.length) console.log(forgotten.join('\n'))
  return forgotten.length === 0
}
