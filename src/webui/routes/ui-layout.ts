/*
 * Reads and writes the layout stored in the given file, and turns failures into refusals with a
 * code that the interface can tell apart.
 */
import { Hono } from 'hono';
import { errorText } from '@corvask/base/error-code.ts';
import { HttpError, readJson, refusal } from '../../core/http-error.ts';
import { readUiLayout, UiLayoutError, writeUiLayout } from '../../core/ui-layout.ts';

export const createUiLayoutRoutes = (file: string) =>
  new Hono()
    .get('/', async (c) => c.json(await readUiLayout(file)))
    .put('/', async (c) => {
      const proposed: unknown = await readJson(c).catch((error: unknown) => {
        // An HttpError keeps its own status; other failures to read the body count as malformed
        // JSON.
        if (error instanceof HttpError) throw error;
        throw refusal(400, 'invalid_ui_layout', 'Expected a JSON object');
      });
      try {
        return c.json(await writeUiLayout(proposed, file));
      } catch (error) {
        if (error instanceof UiLayoutError) throw refusal(400, 'invalid_ui_layout', error.message);
        throw refusal(500, 'ui_layout_write_failed', errorText(error));
      }
    });
