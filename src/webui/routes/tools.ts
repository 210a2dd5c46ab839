import { Hono } from 'hono';
import { ZodError } from 'zod';
import { errorText } from '@corvask/base/error-code.ts';
import { readToolsConfig, writeConfigSection } from '../../core/config.ts';
import type { ConfigSections } from '../../core/config-sections.ts';
import { errorHandler, HttpError, readJson } from '../../core/http-error.ts';
import type { Roots } from '../../core/paths.ts';
import type { ToolCenter } from '../../core/tool-center.ts';
import { toolArguments, toolInputSchema, wrapToolExecute } from '../../core/tool-execution.ts';

interface ToolRouteOptions {
  toolCenter: ToolCenter;
  /** The live configuration. */
  config: ConfigSections;
  roots: Roots;
}

/** The tools that need no workspace, for the owner: which there are, which of them MCP clients get, and one run by hand. */
export function createToolsRoutes({ toolCenter, config, roots }: ToolRouteOptions) {
  const toolNamed = (name: string) => {
    const tool = toolCenter.get(name);
    if (tool === undefined) throw new HttpError(404, `Tool not found: ${name}`);
    return tool;
  };
  return new Hono()
    .onError((error, c) => errorHandler('web')(error instanceof HttpError ? error : new HttpError(500, errorText(error)), c))
    .get('/', async (c) => {
      const { disabled } = await readToolsConfig(roots.home, config);
      return c.json({ inventory: toolCenter.getInventory(), disabled });
    })
    .put('/', async (c) => {
      const written = await writeConfigSection('tools', await readJson(c), roots).catch((error: unknown) => {
        throw error instanceof ZodError ? new HttpError(400, 'Validation failed', { details: error.issues }) : error;
      });
      config.tools = written;
      return c.json(written);
    })
    .get('/:name', (c) => {
      const { name } = c.req.param();
      const tool = toolNamed(name);
      return c.json({ name, group: toolCenter.getGroup(name), description: tool.description ?? '', inputSchema: toolInputSchema(tool) });
    })
    .post('/:name/execute', async (c) => {
      const tool = toolNamed(c.req.param('name'));
      const given = toolArguments(tool).safeParse(await readJson(c).catch(() => ({})));
      if (!given.success) throw new HttpError(400, 'Validation failed', { details: given.error.message });
      return c.json(await wrapToolExecute(tool)(given.data));
    });
}
