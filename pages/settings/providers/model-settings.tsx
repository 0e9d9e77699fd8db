/*
 * Stacks the provider list above image routing; each section loads its own data.
 */
import { ImageRoutingSettings } from './image-routing-settings.tsx';
import { ProviderAuthPanel } from './provider-auth-panel.tsx';

export function ModelSettings() {
  return (
    <div className="space-y-6">
      <ProviderAuthPanel />
      <ImageRoutingSettings />
    </div>
  );
}
