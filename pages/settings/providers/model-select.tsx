import { Select } from 'antd';
import { Box } from 'lucide-react';
import { useId } from 'react';

interface ModelSelectProps<Model> {
  label: string;
  models: readonly Model[];
  /** Undefined when the model in use is none of these. */
  selectedId: string | undefined;
  onSelect(model: Model): void;
}

/** The models of one provider, below its name. */
export function ModelSelect<Model extends { id: string; name: string }>(props: ModelSelectProps<Model>) {
  const { label, models, selectedId, onSelect } = props;
  const selectId = useId();
  return (
    <div className="mt-2.5 flex flex-wrap items-center gap-2">
      <Box size={14} className="text-ink-3" />
      <label htmlFor={selectId} className="text-ink-2 text-row">
        {label}
      </label>
      <Select
        id={selectId}
        size="small"
        className="min-w-55 max-w-full"
        popupMatchSelectWidth={false}
        placeholder={label}
        options={models.map(({ id, name }) => ({ value: id, label: name }))}
        // Null keeps the select controlled, so that a refused choice is not shown.
        value={selectedId ?? null}
        onChange={(id: string) => {
          const model = models.find((each) => each.id === id);
          if (model) onSelect(model);
        }}
      />
    </div>
  );
}
