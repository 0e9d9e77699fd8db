import { Refusal } from '../refusal.ts';

/** A configuration file does not load. The message is the text that `zarn debug config` prints for it. */
export class ConfigurationInvalid extends Refusal {
  constructor(report: string) {
    super('engine_config_invalid', report);
    this.name = 'ConfigurationInvalid';
  }
}
