// What agents write, in Markdown. It is drawn as elements of our own: no HTML is ever made of it, nothing is fetched from
// elsewhere, and links lead only where a reader expects.
import { ifPossible } from '@corvask/base/error-code.ts';
import { isFileReference, parseContentReferences, parseMarketReference } from '@corvask/connector-protocol/content-references.ts';
import { Lexer, type MarkedToken, type Token, type Tokens } from 'marked';
import { Fragment, type ComponentChildren, type JSX } from 'preact';
import { useMemo } from 'preact/hooks';
import { FileLink, isPicture } from './file-link.tsx';
import { lazyComponent } from './lazy-component.tsx';
import { OutsideLink } from './outside-link.tsx';
import { fileHref } from './page-key.ts';

const MarketChart = lazyComponent(async () => (await import('./market-chart.tsx')).MarketChart);

interface TextProps {
  body: string;
  /** The workspace whose files its references name. */
  workspace: string;
  /** The level of the heading that it stands under. */
  belowHeading?: number;
}

export function Text({ body, workspace, belowHeading = 1 }: TextProps): JSX.Element {
  const content = useMemo(() => renderText(body, workspace, belowHeading), [body, workspace, belowHeading]);
  return <div class="text">{content}</div>;
}

/** A reference is set apart before the Markdown is read, so that no character of a path counts as a sign. */
const [OPEN, CLOSE] = ['\uE000', '\uE001'];
const MAX_TEXT = 300_000;

function renderText(body: string, workspace: string, level: number): ComponentChildren {
  const plain = <pre>{body}</pre>;
  if (body.length > MAX_TEXT || isSlowToParse(body)) return plain;
  const source = body.replace(/[\uE000\uE001]/g, '\uFFFD');
  const { references } = parseContentReferences(source);
  let marked = '';
  let done = 0;
  for (const [index, { start, end }] of references.entries()) {
    marked += `${source.slice(done, start)}${OPEN}${index}${CLOSE}`;
    done = end;
  }
  marked += source.slice(done);
  const paths = references.map(({ path }) => path);
  // It may be nested too deeply for the parser.
  return ifPossible(() => renderTokens(tokensOf(marked), { paths, workspace, level, top: level })) ?? plain;
}

/** Longer paragraphs are shown as plain text: the time to parse one grows faster than its length. */
const MAX_PARAGRAPH = 5000;
const MAX_PARSE_MS = 200;
const MAX_UNBROKEN_LINES = 2000;
const deeplyNested = /^(?:[ \t]*(?:>|(?:[*+-]|\d{1,9}[.)])(?=[ \t]))){50}/;

/** Whether splitting the text into blocks would take seconds: with dozens of nested lists, or thousands of lines without a blank one. */
function isSlowToParse(text: string): boolean {
  let run = 0;
  return text.split('\n').some((line) => {
    run = line.trim() === '' ? 0 : run + 1;
    return run > MAX_UNBROKEN_LINES || deeplyNested.test(line);
  });
}

/** A part that takes too long to parse is shown as it was written. Otherwise one report of an agent could freeze the page. */
function tokensOf(text: string): Token[] {
  const lexer = new Lexer({ gfm: true, breaks: true });
  lexer.blockTokens(text.replace(/\r\n|\r/g, '\n'), lexer.tokens);
  const end = performance.now() + MAX_PARSE_MS;
  for (const { src, tokens } of lexer.inlineQueue) {
    if (src.length <= MAX_PARAGRAPH && performance.now() < end) lexer.inlineTokens(src, tokens);
    else tokens.push({ type: 'text', raw: src, text: src });
  }
  return lexer.tokens;
}

interface Context {
  paths: string[];
  workspace: string;
  /** Of the last heading, and of the one above the text: headings go down a step at a time, whatever the author does. */
  level: number;
  top: number;
}

const renderTokens = (tokens: readonly Token[], context: Context): ComponentChildren =>
  tokens.map((token, index) => <Fragment key={index}>{renderToken(token as MarkedToken, context)}</Fragment>);

function renderToken(token: MarkedToken, context: Context): ComponentChildren {
  const inner = () => ('tokens' in token && token.tokens ? renderTokens(token.tokens, context) : null);
  switch (token.type) {
    case 'space':
    case 'def':
      return null;
    case 'paragraph':
      return <p>{inner()}</p>;
    case 'heading': {
      context.level = Math.min(context.top + token.depth, context.level + 1, 6);
      const Heading = `h${context.level}` as 'h2';
      return <Heading>{inner()}</Heading>;
    }
    case 'blockquote':
      return <blockquote>{inner()}</blockquote>;
    case 'list': {
      const items = token.items.map((item, index) => <li key={index}>{renderTokens(item.tokens, context)}</li>);
      return token.ordered ? <ol start={Number(token.start) || 1}>{items}</ol> : <ul>{items}</ul>;
    }
    case 'checkbox':
      return <input type="checkbox" checked={token.checked} disabled aria-label={token.checked ? 'done' : 'open'} />;
    case 'table':
      return <Table token={token} context={context} />;
    case 'code':
      return <pre>{withReferencesBack(token.text, context)}</pre>;
    case 'codespan':
      return <code>{withReferencesBack(token.text, context)}</code>;
    case 'hr':
      return <hr />;
    case 'br':
      return <br />;
    case 'strong':
      return <strong>{inner()}</strong>;
    case 'em':
      return <em>{inner()}</em>;
    case 'del':
      return <del>{inner()}</del>;
    case 'link':
      return (
        <Link href={addressOf(token, context)} context={context}>
          {inner()}
        </Link>
      );
    case 'image': {
      const href = addressOf(token, context);
      return <Picture href={href} name={withReferencesBack(token.text, context) || href} context={context} />;
    }
    case 'text':
      return inner() ?? drawText(token.text, context);
    default:
      return withReferencesBack(token.raw, context);
  }
}

function Table({ token, context }: { token: Tokens.Table; context: Context }): JSX.Element {
  return (
    <div class="scroll" role="region" aria-label="Table" tabIndex={0}>
      <table>
        <thead>
          <tr>
            {token.header.map((cell, index) => (
              <th key={index} scope="col" style={{ textAlign: cell.align }}>
                {renderTokens(cell.tokens, context)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {token.rows.map((row, line) => (
            <tr key={line}>
              {row.map((cell, index) => (
                <td key={index} class={cellClass(cell)} style={{ textAlign: cell.align }}>
                  {renderTokens(cell.tokens, context)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/** A figure with its unit, or a single word such as a date, stays in one line. */
function cellClass({ text, align }: Tokens.TableCell): string | undefined {
  if (text.length > 60) return 'long';
  return align === 'right' || /^\S{1,20}$/.test(text) ? 'short' : undefined;
}

/** Where a link leads. A file has its own name then: Markdown writes "my curve.png" as "./my%20curve.png". */
function addressOf({ href }: Tokens.Link | Tokens.Image, context: Context): string {
  const address = withReferencesBack(href, context);
  return isOutside(address) ? address : (ifPossible(() => decodeURIComponent(address)) ?? address).replace(/^\.\//, '');
}

const isOutside = (href: string): boolean => /^(https?:|mailto:)/i.test(href);

interface LinkProps {
  href: string;
  context: Context;
  children: ComponentChildren;
}

function Link({ href, context: { workspace }, children }: LinkProps): JSX.Element {
  if (isOutside(href)) return <OutsideLink href={href}>{children}</OutsideLink>;
  if (!isFileReference(href) || href.endsWith('/')) return <span>{children}</span>;
  return (
    <FileLink workspace={workspace} path={href} href={fileHref(workspace, href)}>
      {children}
    </FileLink>
  );
}

/** Turns the markers of references back into their text, for code and addresses, where they aren't links. */
const withReferencesBack = (text: string, { paths }: Context): string =>
  text.replace(/\uE000(\d+)\uE001/g, (_, index: string) => `[[${paths[Number(index)]}]]`);

const drawText = (text: string, context: Context): ComponentChildren =>
  text.split(/(\uE000\d+\uE001|\[\[[^\][\r\n]+\]\])/).map((piece, index) => {
    if (piece.startsWith(OPEN)) return <Reference key={index} path={context.paths[Number(piece.slice(1, -1))] ?? ''} context={context} />;
    if (piece.startsWith('[[')) return <Name key={index} name={piece.slice(2, -2).trim()} />;
    return withoutEntities(piece);
  });

/** The lexer leaves `&amp;` and the like as they were written. */
const withoutEntities = (text: string): string =>
  text.replace(/&(?:#\d+|#x[\da-f]+|[a-z]\w*);/gi, (entity) => new DOMParser().parseFromString(entity, 'text/html').body.textContent);

function Reference({ path, context }: { path: string; context: Context }): JSX.Element {
  const market = parseMarketReference(path);
  return market ? <MarketChart {...market} /> : <Picture href={path} name={path} context={context} />;
}

/** Anything but a picture of the workspace is a link: loading a remote one would tell its server that the report is being read. */
function Picture({ href, name, context }: { href: string; name: string; context: Context }): JSX.Element {
  if (isFileReference(href) && isPicture(href)) return <img src={fileHref(context.workspace, href)} alt={name} loading="lazy" />;
  return (
    <Link href={href} context={context}>
      {name}
    </Link>
  );
}

const Name = ({ name }: { name: string }): JSX.Element => <a href={`/tracked?name=${encodeURIComponent(name)}`}>{name}</a>;
