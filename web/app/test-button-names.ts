/*
 * Parses the TypeScript sources below `web` and walks each syntax tree for action names.
 * `collectActions` visits each node, `actionsInNode` recognises calls, properties and template
 * text, and `stringLiterals` reads the names out. The result is a set, so repeats collapse. Names
 * put together at run time aren't found.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { parseSync } from 'vite'

/** Collects the actions of all buttons from the source code, which also finds those in sheets that no test opens. */

interface Node {
  type: string
  [member: string]: unknown
}

/** The index of the action argument, by function. */
const ACTION_ARGUMENT: Readonly<Record<string, number>> = {
  dataAttr: 0,
  primary: 1,
  ghost: 1,
  textButton: 1,
  iconButton: 2,
}

/** Follows conditional expressions, too. */
function stringLiterals(node: Node | undefined): string[] {
  if (node?.type === 'Literal') return typeof node.value === 'string' ? [node.value] : []
  if (node?.type !== 'ConditionalExpression') return []
  // Both branches count: `open ? 'close' : 'edit'` yields 'close' and 'edit'.
  return [node.consequent, node.alternate].flatMap((side) => stringLiterals(side as Node))
}

function actionsInNode(node: Node): string[] {
  const { type, callee, key, value } = node as { type: string } & Record<string, Node>
  if (type === 'CallExpression') {
    // Compared with `undefined`, because 0 is a valid index.
    const index = ACTION_ARGUMENT[String(callee?.name)]
    return index === undefined ? [] : stringLiterals((node.arguments as Node[])[index])
  }
  if (type === 'Property') return key?.name === 'action' || key?.value === 'data-action' ? stringLiterals(value) : []
  if (type !== 'TemplateElement') return []
  // Reads names written straight into markup; a value with an inserted expression is split between
  // two elements and doesn't match.
  return [...String(value?.raw).matchAll(/data-action="([\w-]+)"/g)].map(([, name = '']) => name)
}

function collectActions(node: unknown): string[] {
  if (typeof node !== 'object' || node === null) return []
  return [...actionsInNode(node as Node), ...Object.values(node).flatMap(collectActions)]
}

export function buttonNames(): Set<string> {
  const web = new URL('..', import.meta.url)
  const names = readdirSync(web, { recursive: true, encoding: 'utf8' })
  // Leaves out tests and anything in a path with a hidden part, such as `.cache/a.ts`.
  const files = names.filter((name) => name.endsWith('.ts') && !/(^|\/)\.|\.test\.ts$/.test(name))
  const trees = files.map((name) => parseSync(name, readFileSync(new URL(name, web), 'utf8')).program)
  return new Set(trees.flatMap(collectActions))
}
