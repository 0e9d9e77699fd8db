/*
 * Supplies the English texts under `feedback`. The `description` tells users that their local log
 * files are uploaded, so it has to change whenever what is sent changes.
 */
import type { Translated } from '../translated.ts';
import type { feedback as zh } from '../zh/feedback.ts';

export const feedback: Translated<typeof zh> = {
  title: 'Help & Feedback',
  submitForm: 'Submit feedback',
  description: 'Your local log files will be uploaded with the feedback to help us improve the product.',
  placeholder: 'Describe the problem (optional)',
  success: 'Feedback submitted. Thank you!',
  error: 'Submission failed. Please try again later.',
};
