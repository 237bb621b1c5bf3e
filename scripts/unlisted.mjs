import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'

const OFFERED =
  /^(\/\*\*(?:(?!\*\/)[\s\S])*\*\/\n)?export (?:async )?(?:const|function\*?|class|interface|type) ([\w$]+)/gm

/** Texts that name a file: what imports it, loads it later, or opens it as a page. */
const NAMED = /['"]([^'"\n]+\.ts)['"?]/g
const PROGRAM = /^(?:shared|web|server|dev)\/.*(?<!\.test)\.ts$/

/** Files that no other one names. */
function unnamedFiles(texts) {
  const named = new Set()
  for (const [file, text] of texts) {
    for (const [, name] of text.matchAll(NAMED)) {
      named.add(posix.join(posix.dirname(file), name)).add(posix.normalize(name.replace(/^\//, '')))
    }
  }
  return texts.flatMap(([file]) => (PROGRAM.test(file) && !named.has(file) ? `${file}: no file imports it.` : []))
}

/** Names files, and what they offer, that nothing else mentions: they were forgotten where their kind is listed, or are dead. */
export function allListed() {
  const { stdout } = spawnSync('git', ['ls-files', '-z', '-co', '--exclude-standard', '*.ts', '*.mjs', '*.html'])
  const files = String(stdout).split('\0').filter(existsSync)
  const texts = files.map((file) => [file, readFileSync(file, 'utf8')])
  const mentions = new Map()
  for (const [, text] of texts) {
    for (const [word] of text.matchAll(/[\w$]+/g)) mentions.set(word, (mentions.get(word) ?? 0) + 1)
  }
  const unlisted = texts.flatMap(([file, text]) =>
    [...text.matchAll(OFFERED)]
      .filter(([, comment = '', name]) => mentions.get(name) === 1 && !comment.includes('@public'))
      .map(([, , name]) => `${file}: nobody uses ${name}. Name it where its kind is listed, or delete it.`),
  )
  const forgotten = [...unnamedFiles(texts), ...unlisted]
  if (forgotten.length) console.log(forgotten.join('\n'))
  return forgotten.length === 0
}
