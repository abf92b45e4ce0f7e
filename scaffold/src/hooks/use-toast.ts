export { toast, useToast } from "@/components/ui/use-toast";
