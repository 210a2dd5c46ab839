import { useLocation } from 'preact-iso';
import type { ComponentType } from 'preact';
import { AiAccess } from '../settings/ai-access.tsx';
import { Arrangement } from '../settings/arrangement.tsx';
import { General } from '../settings/general.tsx';
import { MarketData } from '../settings/market-data.tsx';
import { desktop } from '../desktop-bridge.ts';
import { News } from '../settings/news.tsx';
import { Permissions } from '../settings/permissions.tsx';
import { Pet } from '../settings/pet.tsx';
import { Tools } from '../settings/tools.tsx';
import { TradingSettings } from '../settings/trading.tsx';
import { Updates } from '../settings/updates.tsx';

const { companion } = desktop();

/** Agents and chats send the owner to some of them by their names. */
const sections: Record<string, [name: string, Content: ComponentType]> = {
  general: ['General', General],
  ai: ['AI access', AiAccess],
  permissions: ['Agent Permissions', Permissions],
  trading: ['Trading', TradingSettings],
  market: ['Market data', MarketData],
  news: ['News', News],
  tools: ['Tools', Tools],
  pages: ['Pages', Arrangement],
  updates: ['Updates', Updates],
  ...(companion && { pet: ['Pet', () => <Pet companion={companion} />] }),
};

export function Settings() {
  const open = useLocation().path.split('/')[2] ?? '';
  const section = open || 'general';
  const [name, Content] = sections[section] ?? ['There is no such section', () => null];
  return (
    <div class="split settings" data-open={open !== ''}>
      <section>
        <h1>Settings</h1>
        <nav aria-label="Settings">
          {Object.entries(sections).map(([id, [title]]) => (
            <a key={id} href={`/settings/${id}`} aria-current={id === section ? 'page' : undefined}>
              {title}
            </a>
          ))}
          <a href="/connectors">Connectors</a>
        </nav>
      </section>
      <div class="report">
        {open !== '' && (
          <a class="back" href="/settings">
            All settings
          </a>
        )}
        <h2>{name}</h2>
        <Content />
      </div>
    </div>
  );
}
