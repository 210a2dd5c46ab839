/*
 * Answers with the list of templates and with the readme of one. The list picks its fields one by
 * one and reduces the readme's path to a yes or no, so the path itself is not sent; the readme
 * route finds it again by the template's name.
 */
import { readFile } from 'node:fs/promises';
import { Hono } from 'hono';
import { refusal } from '../../core/http-error.ts';
import type { TemplateRegistry } from '../../workspaces/lifecycle/template-registry.ts';
import { answerFailure, type RouteLog } from './workspace-request.ts';

interface TemplateService {
  templates: Pick<TemplateRegistry, 'get' | 'list'>;
}

/** What workspaces can be made from. Mounted under `/api/workspaces`. */
export const templateRoutes = ({ service: { templates }, log }: { service: TemplateService; log: RouteLog }) =>
  new Hono()
    .get('/templates', (c) =>
      c.json({
        templates: templates
          .list()
          .map(({ name, description, displayName, groupOrder, community, defaultAgents, version, readmePath, source, problem }) => ({
            name,
            description,
            displayName,
            groupOrder,
            community,
            defaultAgents,
            version,
            hasReadme: readmePath !== undefined,
            source,
            problem,
          })),
      }),
    )
    .get('/templates/:name/readme', async (c) => {
      const template = templates.get(c.req.param('name'));
      if (template === undefined) throw refusal(404, 'unknown_template');
      // A known template without a readme gets its own code, so a client can tell it from a wrong
      // name.
      if (template.readmePath === undefined) throw refusal(404, 'no_readme');
      // The path comes from the registry entry and not from the request. A failed read goes to the
      // handler that answerFailure builds.
      const text = await readFile(template.readmePath, 'utf8').catch(answerFailure(log, 'template.readme_read_failed', 'read_failed'));
      return c.body(text, 200, { 'content-type': 'text/markdown; charset=utf-8' });
    });
