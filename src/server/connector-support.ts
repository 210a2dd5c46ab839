// What the connector service, which knows no workspaces, asks for its chats.
import { basename, normalize } from 'node:path/posix';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { MAX_CONNECTOR_ATTACHMENT_BYTES } from '@corvask/connector-protocol/attachment.ts';
import { SERVER_KEY_HEADER } from '@corvask/base/server-address.ts';
import { MARKET_REFERENCE_COUNT, parseMarketReference } from '@corvask/connector-protocol/content-references.ts';
import { Hono } from 'hono';
import { HttpError, readJson } from '../core/http-error.ts';
import type { ToolCenter } from '../core/tool-center.ts';
import { wrapToolExecute } from '../core/tool-execution.ts';
import { readWorkspaceBytes } from '../workspaces/workspace-files.ts';
import { createConnectorModel, type ConnectorModelOptions } from './connector-model.ts';

export interface ConnectorSupportOptions extends ConnectorModelOptions {
  toolCenter: Pick<ToolCenter, 'get'>;
  /**
   * What the service shows before it changes something for the owner, since agents come through this door, too. Absent where the runtime was
   * started alone.
   */
  serverKey?: string | undefined;
}

const fileProblems = new Map<string | undefined, string>([
  ['path_escape', 'invalid_path'],
  ['not_a_file', 'not_regular_file'],
  ['file_too_large', 'file_too_large'],
]);

/** To be mounted beside the agents' commands, below `/cli`. */
export function createConnectorSupportRoutes({ toolCenter, serverKey, ...options }: ConnectorSupportOptions): Hono {
  const model = createConnectorModel(options);
  return new Hono()
    .post('/connector-model/:connectorId', async (c) => {
      if (serverKey !== undefined && c.req.header(SERVER_KEY_HEADER) !== serverKey)
        throw new HttpError(403, 'Only the owner chooses this model');
      const answer = async () => model(c.req.param('connectorId'), await readJson(c));
      return c.json(
        await answer().catch((error: unknown) => {
          throw new HttpError(400, errorMessage(error) || 'Unable to update model settings');
        }),
      );
    })
    .get('/market-reference', async (c) => {
      c.header('Cache-Control', 'no-store');
      const reference = parseMarketReference(c.req.query('reference') ?? '');
      if (reference === undefined) return c.json({ error: 'Invalid market reference' }, 400);
      const tool = toolCenter.get('getMarketBars');
      if (tool === undefined) return c.json({ error: 'Market bars unavailable' }, 503);
      const result = await wrapToolExecute(tool)({ ...reference, count: MARKET_REFERENCE_COUNT }, { signal: c.req.raw.signal });
      return c.json(result, result.isError ? 502 : 200);
    })
    .get('/workspace-files/:id', async (c) => {
      c.header('Cache-Control', 'no-store');
      const workspace = options.service.registry.get(c.req.param('id'));
      if (workspace === undefined) return c.json({ error: 'workspace_unavailable' }, 404);
      const path = c.req.query('path') ?? '';
      if (/^\.\/?$/.test(normalize(path)) || /[\\\0]/.test(path)) return c.json({ error: 'invalid_path' }, 400);
      try {
        const content = await readWorkspaceBytes(workspace.dir, path, { maxBytes: MAX_CONNECTOR_ATTACHMENT_BYTES });
        if (content !== undefined) return c.json({ filename: basename(path), contentBase64: content.toString('base64') });
      } catch (error) {
        return c.json({ error: fileProblems.get(errorCode(error)) ?? 'file_unavailable' }, 400);
      }
      return c.json({ error: 'file_unavailable' }, 400);
    });
}
