import { Hono } from 'hono';
import { errorText } from '@corvask/base/error-code.ts';
import { readToolsConfig } from '../../core/config.ts';
import { failures, HttpError, readJson } from '../../core/http-error.ts';
import type { ToolCenter } from '../../core/tool-center.ts';
import { extractMcpShape, toolInputSchema, wrapToolExecute } from '../../core/tool-execution.ts';
import { storeSection, type LiveConfig } from '../live-section.ts';

/** A body that is no JSON stands for no arguments; one that is refused does not. */
function noArgumentsWithoutJson(error: unknown): object {
  if (error instanceof SyntaxError) return {};
  throw error;
}

interface ToolRouteOptions extends LiveConfig {
  toolCenter: ToolCenter;
}

/** The tools that need no workspace, for the owner: which there are, which of them MCP clients get, and one run by hand. */
export function createToolsRoutes({ toolCenter, ...live }: ToolRouteOptions) {
  const toolNamed = (name: string) => {
    const tool = toolCenter.get(name);
    if (tool === undefined) throw new HttpError(404, `Tool not found: ${name}`);
    return tool;
  };
  return new Hono()
    .onError(failures({}, (error) => new HttpError(500, errorText(error))))
    .get('/', async (c) => {
      const { disabled } = await readToolsConfig(live.roots.home, live.config);
      return c.json({ inventory: toolCenter.getInventory(), disabled });
    })
    .put('/', async (c) => c.json(await storeSection(c, 'tools', live)))
    .get('/:name', (c) => {
      const { name } = c.req.param();
      const tool = toolNamed(name);
      return c.json({ name, group: toolCenter.getGroup(name), description: tool.description ?? '', inputSchema: toolInputSchema(tool) });
    })
    .post('/:name/execute', async (c) => {
      const tool = toolNamed(c.req.param('name'));
      const given = extractMcpShape(tool)
        .strip()
        .safeParse(await readJson(c).catch(noArgumentsWithoutJson));
      if (!given.success) throw new HttpError(400, 'Validation failed', { details: given.error.message });
      return c.json(await wrapToolExecute(tool)(given.data));
    });
}
