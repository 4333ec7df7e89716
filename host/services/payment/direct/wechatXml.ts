import { XMLParser } from 'fast-xml-parser'
import type { Fields } from './paymentService'

type XmlNode = { '#text': string } | { [element: string]: XmlNode[] }

/** A "]]>" in a value would end its section, and let the rest pass for fields of the request. */
const cdata = (value: unknown) =>
  `<![CDATA[${String(value).replaceAll(']]>', ']]]]><![CDATA[>')}]]>`

export function objectToXml(fields: Fields): string {
  const elements = Object.entries(fields)
    .filter(([, value]) => value != null)
    .map(([name, value]) => `<${name}>${cdata(value)}</${name}>`)
  return `<xml>${elements.join('')}</xml>`
}

// As a number, a transaction's 28 digits would lose their end.
const parser = new XMLParser({ preserveOrder: true, parseTagValue: false, ignoreDeclaration: true })

const elementsOf = (nodes: XmlNode[]) =>
  nodes.flatMap((node) => ('#text' in node ? [] : Object.entries(node)))

const leavesOf = (nodes: XmlNode[]): [string, string][] =>
  elementsOf(nodes).flatMap(([name, content]) =>
    elementsOf(content).length
      ? leavesOf(content)
      : [[name, content.map((node) => node['#text']).join('')]],
  )

export const xmlToObject = (xml: string): Record<string, string> =>
  Object.fromEntries(elementsOf(parser.parse(xml)).flatMap(([, root]) => leavesOf(root)))
